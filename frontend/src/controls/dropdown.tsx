import { useSelect } from "downshift";
import { isValidElement, type KeyboardEvent, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { Check, ChevronDown, Icon } from "../icons";
import { usePopover } from "./popover";

export interface Option<V extends string> {
  value: V; // unique in its list
  label: ReactNode;
  description?: string;
  disabled?: boolean;
}

interface DropdownProps<V extends string> {
  /** The accessible name: the title of its row. */
  label: string;
  options: readonly Option<V>[];
  /** Without one, or with one that no option has, the placeholder stands there. */
  value?: V;
  onChange: (value: V) => void;
  placeholder?: string;
  disabled?: boolean;
  /** Each time the menu opens: the moment to look for new devices. */
  onOpen?: () => void;
  placement?: "below" | "above";
  tone?: "brand" | "neutral";
  menuClassName?: string;
  /** On the button, in place of the chosen option. */
  face?: ReactNode;
  buttonClassName?: string;
}

const tones = {
  brand: { item: "aria-selected:bg-logo-primary/20", highlighted: "bg-logo-primary/15", button: "enabled:hover:border-logo-primary enabled:hover:bg-logo-primary/10" },
  neutral: { item: "aria-selected:bg-line", highlighted: "bg-wash", button: "enabled:hover:bg-line" },
};

export function Dropdown<V extends string>(props: DropdownProps<V>) {
  const { label, options, value, onChange, placeholder, disabled, onOpen, placement, tone = "brand", menuClassName = "" } = props;
  const { face, buttonClassName = "min-w-[200px] rounded-md px-2" } = props;
  const { t } = useTranslation();
  const selected = options.find((option) => option.value === value) ?? null;
  const { isOpen, highlightedIndex, getToggleButtonProps, getMenuProps, getItemProps } = useSelect<Option<V>>({
    items: options as Option<V>[],
    selectedItem: selected,
    itemToKey: (option) => option?.value,
    itemToString: (option) => textOf(option?.label),
    isItemDisabled: (option) => !!option.disabled,
    onSelectedItemChange: ({ selectedItem }) => selectedItem && onChange(selectedItem.value),
    onIsOpenChange: ({ isOpen }) => isOpen && onOpen?.(),
  });
  const { anchor, popover } = usePopover(isOpen, { placement });

  return (
    <>
      <button
        {...getToggleButtonProps({
          "aria-label": label,
          disabled,
          // An open menu takes Escape for itself.
          onKeyDown: (event: KeyboardEvent) => {
            if (isOpen && event.key === "Escape") event.stopPropagation();
            // A shortcut's letter looks for no option.
            const isShortcut = event.key.length === 1 && (event.ctrlKey || event.altKey || event.metaKey);
            if (isShortcut) Object.assign(event.nativeEvent, { preventDownshiftDefault: true });
          },
        })}
        {...anchor}
        type="button"
        className={`flex max-w-full items-center justify-between gap-2 border border-line-strong bg-wash py-1 text-start text-sm font-medium transition-colors disabled:cursor-not-allowed disabled:opacity-50 ${tones[tone].button} ${buttonClassName}`}
      >
        <span className="truncate">{face ?? selected?.label ?? placeholder ?? t("common.selectOption")}</span>
        <Icon of={ChevronDown} size={16} className={`shrink-0 transition-transform ${isOpen ? "rotate-180" : ""}`} />
      </button>
      <div {...popover} className={`bg-transparent py-1 ${menuClassName}`}>
        <div
          {...getMenuProps({ "aria-label": label })}
          className="max-h-60 overflow-y-auto rounded-md border border-line-strong bg-background font-ui text-sm text-text shadow-lg"
        >
          {isOpen && options.length === 0 && <p className="px-2 py-1 text-ink-3">{t("common.noOptionsFound")}</p>}
          {isOpen &&
            options.map((option, index) => (
              <div
                key={option.value}
                {...getItemProps({ item: option, index })}
                className={`flex items-center justify-between gap-2 px-2 py-1 aria-disabled:opacity-50 ${tones[tone].item} ${index === highlightedIndex ? tones[tone].highlighted : ""}`}
              >
                <span className="min-w-0">
                  <span className="block truncate">{option.label}</span>
                  {option.description && <span className="block text-xs text-ink-2">{option.description}</span>}
                </span>
                {option === selected && <Icon of={Check} size={16} className="shrink-0" />}
              </div>
            ))}
        </div>
      </div>
    </>
  );
}

/** What typing finds an option by. */
function textOf(node: ReactNode): string {
  if (typeof node === "string" || typeof node === "number") return String(node);
  if (Array.isArray(node)) return node.map(textOf).join("");
  return isValidElement<{ children?: ReactNode }>(node) ? textOf(node.props.children) : "";
}
