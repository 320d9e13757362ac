import { expect, test } from "vitest";
import type { HistoryEntry } from "../bindings";
import { answered, type Change, changed, emptyList, type Filter, groupsOf, type HistoryList, requested } from "./history_list";

const entry = (id: number, text = "") => ({ id, transcription_text: text, saved: false }) as HistoryEntry;
const all: Filter = { query: "", savedOnly: false };

/** What the program holds after some changes, and what it answers then. */
const held = (stored: HistoryEntry[], changes: Change[]) =>
  changes.reduce(changed, { ...emptyList, filter: all, floors: [0], entries: stored }).entries;
const answer = (entries: readonly HistoryEntry[], cursor: number | null, limit: number) => {
  const found = entries.filter(({ id }) => cursor === null || id < cursor);
  return { entries: found.slice(0, limit), has_more: found.length > limit };
};

const changes: Change[] = [
  { action: "added", entry: entry(7) },
  { action: "updated", entry: entry(7, "first") },
  { action: "marked", id: 5, saved: true },
  { action: "updated", entry: entry(3, "new") },
  { action: "deleted", id: 4 },
  { action: "updated", entry: entry(7, "second") },
  { action: "deleted", id: 2 },
  { action: "added", entry: entry(8) },
];

test.each([
  ["the first page", null],
  ["the next page", 4],
])("%s ends as the program has it, whenever it was asked for, read and answered", (_name, cursor) => {
  const stored = [6, 5, 4, 3, 2, 1].map((id) => entry(id));
  for (let asked = 0; asked <= changes.length; asked++)
    for (let read = asked; read <= changes.length; read++)
      for (let arrived = asked; arrived <= changes.length; arrived++) {
        let list: HistoryList = { ...emptyList, filter: all, floors: [7, 4], entries: stored.slice(0, 3), hasMore: true };
        list = changes.slice(0, asked).reduce(changed, list);
        const { request } = (list = requested(list, all, cursor));
        list = changes.slice(asked, arrived).reduce(changed, list);
        list = answered(list, request!.number, answer(held(stored, changes.slice(0, read)), cursor, 9));
        list = changes.slice(arrived).reduce(changed, list);
        expect(list.entries, `asked after ${asked}, read after ${read}, answered after ${arrived}`).toEqual(held(stored, changes));
        expect(list.hasMore).toBe(false);
      }
});

test("only the newest request counts", () => {
  const marked = { query: "", savedOnly: true };
  const first = requested(emptyList, all, null);
  const second = requested(first, marked, null);
  const late = answered(second, first.request.number, { entries: [entry(1)], has_more: false });
  expect(late).toBe(second);
  const list = answered(late, second.request.number, { entries: [entry(2)], has_more: false });
  expect([list.entries, list.filter, list.request]).toEqual([[entry(2)], marked, undefined]);
});

test("a search read anew keeps what was loaded below its first page", () => {
  const search = { query: "a", savedOnly: false };
  const ask = (list: HistoryList, entries: number[], cursor: number | null) => {
    const { request, ...asked } = requested(list, search, cursor);
    return answered({ ...asked, request }, request.number, { entries: entries.map((id) => entry(id)), has_more: true });
  };
  let list = ask(ask(emptyList, [9, 7], null), [5, 3], 7);
  list = changed(list, { action: "added", entry: entry(10) }); // It may not match.
  expect(list.entries.map(({ id }) => id)).toEqual([9, 7, 5, 3]);
  list = ask(list, [11, 9], null);
  expect(list.entries.map(({ id }) => id)).toEqual([11, 9, 7, 5, 3]);
});

test("what comes later forms groups of its own, and a change concerns one", () => {
  const { request, ...asked } = requested(emptyList, all, null);
  let list = answered({ ...asked, request }, request.number, { entries: [entry(2), entry(1)], has_more: false });
  for (let id = 3; id <= 14; id++) list = changed(list, { action: "added", entry: entry(id) });
  const groups = groupsOf(list);
  expect(groups.map(({ floor, entries }) => [floor, entries.length])).toEqual([[13, 2], [3, 10], [1, 2]]);
  const later = groupsOf(changed(list, { action: "deleted", id: 5 }), groups);
  expect(later.map((group, index) => group === groups[index])).toEqual([true, false, true]);
});
