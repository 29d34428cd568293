/** Whether two lists hold the very same things in the same order. */
export const isSameList = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a === b || (a.length === b.length && a.every((item, index) => item === b[index]));

/** For a source that hands out copies: an unchanged item stays the same object, an unchanged list the same list. */
export function createSteadyCopies<Item>(): (copies: readonly Item[]) => readonly Item[] {
  let known = new Map<string, Item>();
  let list: readonly Item[] = [];
  return copies => {
    const before = known;
    known = new Map();
    for (const copy of copies) {
      const text = JSON.stringify(copy);
      known.set(text, before.get(text) ?? copy);
    }
    const items = [...known.values()];
    if (!isSameList(items, list)) list = items;
    return list;
  };
}
