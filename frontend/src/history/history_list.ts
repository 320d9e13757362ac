/**
 * The entries that the history page has, as a function of what the program answers and tells. Answers and events overtake
 * each other: an answer may be older than an event that came before it. So each request keeps what changed while it was
 * under way, and its answer gets that too.
 */
import type { HistoryEntry, PaginatedHistory } from "../bindings";

export interface Filter {
  query: string;
  savedOnly: boolean;
}

export type Change =
  | { action: "added" | "updated"; entry: HistoryEntry }
  | { action: "deleted"; id: number }
  | { action: "marked"; id: number; saved: boolean };

interface Request {
  number: number;
  filter: Filter;
  /** It brings entries with lower ids than this. Null for the first page. */
  cursor: number | null;
  changes: readonly Change[];
}

export interface HistoryList {
  /** By id, highest first. */
  entries: readonly HistoryEntry[];
  /** The lowest id of each group, highest first. Entries that come later leave the groups below them as they are. */
  floors: readonly number[];
  /** What the entries were asked for with. Undefined until the first answer. */
  filter?: Filter;
  hasMore: boolean;
  lastNumber: number;
  /** The newest one, while it is under way. Answers to all others come too late. */
  request?: Request;
}

export const pageSize = 30;
/** So few that a group's rows are drawn within a frame or two when it comes near. */
const groupSize = 10;
export const emptyList: HistoryList = { entries: [], floors: [], hasMore: false, lastNumber: 0 };

const isSame = (a: Filter, b?: Filter) => a.query === b?.query && a.savedOnly === b.savedOnly;
export const isFiltered = ({ query, savedOnly }: Filter) => query !== "" || savedOnly;

/** Adds a request, which is then the list's. */
export function requested(list: HistoryList, filter: Filter, cursor: number | null): HistoryList & { request: Request } {
  const number = list.lastNumber + 1;
  return { ...list, lastNumber: number, request: { number, filter, cursor, changes: [] } };
}

/**
 * The list with an answer. A first page that was asked for once more takes the place of what it covers: what the user has
 * loaded below it stays.
 */
export function answered(list: HistoryList, number: number, { entries, has_more }: PaginatedHistory): HistoryList {
  const { request } = list;
  if (request?.number !== number) return list;
  const { filter, cursor, changes } = request;
  const lowest = (has_more && entries.at(-1)?.id) || -Infinity;
  const isKept = isSame(filter, list.filter);
  const above = isKept && cursor !== null ? list.entries.filter(({ id }) => id >= cursor) : [];
  const below = isKept ? list.entries.filter(({ id }) => id < lowest) : [];

  const floors = isKept ? [...list.floors] : [(entries[0]?.id ?? -1) + 1]; // The first group is for what comes later.
  for (let end = groupSize; end < entries.length + groupSize; end += groupSize) {
    const { id } = entries[Math.min(end, entries.length) - 1]!;
    if (id < floors.at(-1)!) floors.push(id);
  }
  const merged: HistoryList = {
    entries: [...above, ...entries, ...below],
    floors,
    filter,
    hasMore: below.length > 0 ? list.hasMore : has_more,
    lastNumber: list.lastNumber,
  };
  return changes.reduce(changed, merged);
}

/** The list after a request that brought nothing. */
export const failed = (list: HistoryList, number: number): HistoryList =>
  list.request?.number === number ? { ...list, request: undefined } : list;

export function changed(list: HistoryList, change: Change): HistoryList {
  const { request } = list;
  return {
    ...list,
    ...withChange(list, change),
    request: request && { ...request, changes: [...request.changes, change] },
  };
}

function withChange({ entries, floors, filter }: HistoryList, change: Change): Partial<HistoryList> {
  const replace = (id: number, by: (old: HistoryEntry) => HistoryEntry) => ({
    entries: entries.map((entry) => (entry.id === id ? by(entry) : entry)),
  });
  switch (change.action) {
    case "added": {
      if (!filter || isFiltered(filter)) return {}; // Whether it belongs here, only the program can say.
      const { entry } = change;
      const others = entries.filter(({ id }) => id !== entry.id);
      const isFull = others.filter(({ id }) => id >= floors[0]!).length >= groupSize;
      return {
        entries: [...others, entry].sort((a, b) => b.id - a.id),
        floors: isFull && entry.id > others[0]!.id ? [entry.id, ...floors] : floors,
      };
    }
    case "updated": // The mark is the user's: a click on it may be newer.
      return replace(change.entry.id, ({ saved }) => ({ ...change.entry, saved }));
    case "marked":
      return replace(change.id, (old) => ({ ...old, saved: change.saved }));
    case "deleted":
      return { entries: entries.filter(({ id }) => id !== change.id) };
  }
}

export interface Group {
  floor: number;
  entries: HistoryEntry[];
}

/** The entries in their groups. A group of `previous` whose entries are the same goes on being that one. */
export function groupsOf({ entries, floors }: Pick<HistoryList, "entries" | "floors">, previous: readonly Group[] = []): Group[] {
  const groups = floors.map((floor): Group => ({ floor, entries: [] }));
  let at = 0;
  for (const entry of entries) {
    while (at < groups.length - 1 && entry.id < groups[at]!.floor) at++;
    groups[at]!.entries.push(entry);
  }
  const old = new Map(previous.map((group) => [group.floor, group]));
  const isAsBefore = ({ floor, entries }: Group) => {
    const before = old.get(floor)?.entries;
    return before?.length === entries.length && before.every((entry, index) => entry === entries[index]);
  };
  return groups.filter(({ entries }) => entries.length > 0).map((group) => (isAsBefore(group) ? old.get(group.floor)! : group));
}
