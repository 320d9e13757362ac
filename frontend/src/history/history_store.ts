import { create } from "zustand";
import { commands, events, type HistoryStats } from "../bindings";
import { reasonOf, type Result } from "../bridge";
import i18n from "../i18n";
import { notify } from "../notices/store";
import {
  answered,
  changed,
  emptyList,
  failed,
  type Filter,
  type HistoryList,
  isFiltered,
  pageSize,
  requested,
} from "./history_list";

interface State {
  /** What the program has, as far as it was loaded. */
  list: HistoryList;
  /** What the user wants to see. The list follows. */
  filter: Filter;
  /** Marks that the program hasn't answered yet, as the user wants them. They lie over the list's. */
  marks: ReadonlyMap<number, boolean>;
  /** Entries that are being deleted. */
  deleted: ReadonlySet<number>;
  stats?: HistoryStats;
}

/** An error reply is thrown, as a program that can't answer is. */
export async function succeed<T>(reply: Promise<Result<T>>): Promise<T> {
  const outcome = await reply;
  if (outcome.status === "error") throw outcome.error;
  return outcome.data;
}

/** What one visit of the history page shows, and what the user does there. */
export type History = ReturnType<typeof createHistory>;

export function createHistory() {
  const useState = create<State>(() => ({
    list: emptyList,
    filter: { query: "", savedOnly: false },
    marks: new Map(),
    deleted: new Set(),
  }));
  const get = useState.getState;
  const setList = (list: HistoryList) => useState.setState({ list });

  async function load(cursor: number | null) {
    const { filter } = get();
    const { request, ...list } = requested(get().list, filter, cursor);
    setList({ ...list, request });
    try {
      const page = await succeed(commands.getHistoryEntries(cursor, pageSize, filter.query || null, filter.savedOnly));
      setList(answered(get().list, request.number, page));
    } catch (error) {
      console.error("Failed to load history entries:", error);
      if (get().list.request?.number === request.number)
        notify({ title: i18n.t("settings.history.loadFailed"), detail: reasonOf(error) });
      setList(failed(get().list, request.number));
    }
  }

  let isCounting = false;
  let isCountOld = false;
  /** One request at a time: a dozen changes meanwhile ask for one more. */
  async function count() {
    isCountOld = true;
    if (isCounting) return;
    isCounting = true;
    while (isCountOld) {
      isCountOld = false;
      const stats = await succeed(commands.getHistoryStats()).catch(() => undefined);
      if (stats) useState.setState({ stats });
    }
    isCounting = false;
  }

  return {
    useState,

    /** Loads the history and keeps up with it, until the returned function is called. */
    follow() {
      void load(null);
      void count();
      return events.historyUpdatePayload.listen(({ payload }) => {
        void count();
        if (payload.action === "toggled") return; // That was `toggleMark`.
        setList(changed(get().list, payload));
        const { list, filter } = get();
        const mustAsk = isFiltered(filter) || (!list.filter && !list.request);
        if (payload.action === "added" && mustAsk) void load(null);
      });
    },

    show(filter: Partial<Filter>) {
      const old = get().filter;
      const next = { ...old, ...filter };
      if (next.query === old.query && next.savedOnly === old.savedOnly) return;
      useState.setState({ filter: next });
      void load(null);
    },

    loadMore() {
      const { list } = get();
      if (list.hasMore && !list.request) void load(list.entries.at(-1)?.id ?? null);
    },

    /** Shows at once. Clicks that come while the program is asked count too. */
    async toggleMark(id: number) {
      const { list, marks } = get();
      let saved = list.entries.find((entry) => entry.id === id)!.saved;
      const isAsking = marks.has(id);
      useState.setState({ marks: new Map(marks).set(id, !(marks.get(id) ?? saved)) });
      if (isAsking) return;
      try {
        while (get().marks.get(id) !== saved) {
          await succeed(commands.toggleHistoryEntrySaved(id));
          saved = !saved;
          setList(changed(get().list, { action: "marked", id, saved }));
        }
      } catch (error) {
        console.error("Failed to toggle saved status:", error);
      }
      const others = new Map(get().marks);
      others.delete(id);
      useState.setState({ marks: others });
    },

    /** Gone at once. If the program refuses, it is back, and the user knows why. */
    async remove(id: number) {
      useState.setState({ deleted: new Set(get().deleted).add(id) });
      try {
        await succeed(commands.deleteHistoryEntry(id));
        setList(changed(get().list, { action: "deleted", id }));
      } catch (error) {
        console.error("Failed to delete entry:", error);
        notify({ title: i18n.t("settings.history.deleteError"), detail: reasonOf(error) });
        void load(null);
      }
      const others = new Set(get().deleted);
      others.delete(id);
      useState.setState({ deleted: others });
    },
  };
}
