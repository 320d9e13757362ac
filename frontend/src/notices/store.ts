import { create } from "zustand";
import { commands, events, type Notice, type NoticeSource } from "../bindings";

/** A notice of the pages' own. The program's have a source instead, one for each. */
export interface LocalNotice {
  id: string;
  level: "error" | "warning" | "info";
  title: string;
  detail?: string;
  action?: { label: string; onClick: () => void };
  /** Until the user closes it or `clearNotice` does. The others go with their toast. */
  isKept: boolean;
}

interface State {
  notices: readonly Notice[]; // the program's, newest first
  local: readonly LocalNotice[]; // newest first
  /** What is shown for a while: ids of local notices and sources of the program's. */
  toasts: readonly string[];
  /** The panel lists every notice, until it is closed. */
  isPanelOpen: boolean;
}
const initialState: State = { notices: [], local: [], toasts: [], isPanelOpen: false };
export const useNotices = create<State>(() => initialState);

/** Only notices that are there can be shown. */
function update(change: Partial<State>) {
  const state = { ...useNotices.getState(), ...change };
  const ids = new Set([...state.local.map(({ id }) => id), ...state.notices.map(({ source }) => source)]);
  useNotices.setState({
    ...state,
    toasts: [...new Set(state.toasts)].filter((id) => ids.has(id)),
    isPanelOpen: state.isPanelOpen && ids.size > 0,
  });
}

interface NewNotice {
  title: string; // translated, as all texts here
  detail?: string;
  level?: LocalNotice["level"]; // "error" unless given
  action?: LocalNotice["action"];
  /** With a key, the notice stays and is counted until it is closed, and a newer one of the key takes its place. */
  key?: string;
}

/** Tells the user something. The same notice once more comes to the front. */
export function notify({ title, detail, level = "error", action, key }: NewNotice): void {
  const { local, toasts, isPanelOpen } = useNotices.getState();
  const id = key ?? `${title}|${detail ?? ""}`;
  update({
    local: [{ id, level, title, detail, action, isKept: key !== undefined }, ...local.filter((notice) => notice.id !== id)],
    toasts: isPanelOpen ? toasts : [...toasts, id],
  });
}

export function clearNotice(key: string): void {
  update({ local: useNotices.getState().local.filter(({ id }) => id !== key) });
}

export const openPanel = () => update({ isPanelOpen: true, toasts: [] });

/** Closes the panel and the toasts. */
export const hideNotices = () =>
  update({ isPanelOpen: false, toasts: [], local: useNotices.getState().local.filter(({ isKept }) => isKept) });

/** The program clears the notice, and says so. */
export const dismiss = ({ source, code }: { source: NoticeSource; code: Notice["code"] }) =>
  void commands.dismissNotice(source, code).catch((error) => console.error("Failed to dismiss a notice:", error));

/** Shows the program's notices from now on. Once for each page. */
export function followNotices(): void {
  let isCurrent = false;
  events.noticesChanged.listen(({ payload: { notices, raised } }) => {
    isCurrent = true;
    const { toasts, isPanelOpen } = useNotices.getState();
    update({ notices, toasts: raised && !isPanelOpen ? [...toasts, raised.source] : toasts });
  });
  commands.getActiveNotices().then(
    (notices) => isCurrent || update({ notices }), // An event is always newer.
    (error) => console.error("Failed to load notices:", error),
  );
}
