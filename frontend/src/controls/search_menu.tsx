import { type FocusEvent, type KeyboardEvent, type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { TextInput } from "./text_fields";

/** Up and Down lead the focus from one element to the next. Answers whether the key was one of them. */
export function moveFocus(event: KeyboardEvent, elements: readonly HTMLElement[]): boolean {
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
  if (!step) return false;
  elements[elements.indexOf(event.target as HTMLElement) + step]?.focus();
  event.preventDefault();
  return true;
}

/** For a menu that stays open while the focus is in `area`: an element that holds the menu and what opens it. */
export function useMenu(onClose?: () => void) {
  const [isOpen, setIsOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const close = () => {
    setIsOpen(false);
    onClose?.();
  };
  return {
    isOpen,
    open: () => setIsOpen(true),
    toggle: () => (isOpen ? close() : setIsOpen(true)),
    /** Closes it and gives the focus back. */
    leave: () => {
      button.current?.focus();
      close();
    },
    button,
    area: {
      onBlur: ({ currentTarget, relatedTarget }: FocusEvent<HTMLElement>) =>
        void (isOpen && !currentTarget.contains(relatedTarget) && document.hasFocus() && close()),
    },
  };
}

interface SearchMenuProps {
  label: string;
  placeholder: string;
  query: string;
  onQuery: (query: string) => void;
  /** What it uses up, it prevents. */
  onKeyDown: (event: KeyboardEvent) => void;
  onLeave: () => void;
  inputRef?: RefObject<HTMLInputElement>;
  children: ReactNode; // buttons
}

/** A field that searches, above a list of what it finds. */
export function SearchMenu({ label, placeholder, query, onQuery, onKeyDown, onLeave, inputRef, children }: SearchMenuProps) {
  const ownRef = useRef<HTMLInputElement>(null);
  const input = inputRef ?? ownRef;
  useEffect(() => input.current?.focus({ preventScroll: true }), []); // A popover can take it only once it is shown.
  const keys = (event: KeyboardEvent<HTMLElement>) => {
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    if (event.target instanceof HTMLInputElement) onKeyDown(event);
    if (event.key === "Escape") {
      event.stopPropagation(); // An open menu takes it for itself.
      if (!event.defaultPrevented) onLeave();
    } else if (!event.defaultPrevented)
      moveFocus(event, [...event.currentTarget.querySelectorAll<HTMLElement>("input, button:enabled")]);
  };
  return (
    <div
      onKeyDown={keys}
      onMouseDown={(event) => event.target instanceof HTMLInputElement || event.preventDefault()} // The focus stays in the field.
      className="flex min-h-0 flex-col rounded-md border border-line-strong bg-background font-ui text-sm text-text shadow-lg"
    >
      <div className="border-b border-line p-1.5">
        <TextInput
          compact
          ref={input}
          className="w-full"
          autoComplete="off"
          spellCheck={false}
          aria-label={label}
          placeholder={placeholder}
          value={query}
          onChange={(event) => onQuery(event.target.value)}
        />
      </div>
      <div className="h-48 overflow-y-auto py-1">{children}</div>
    </div>
  );
}
