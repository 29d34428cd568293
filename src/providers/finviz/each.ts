/** Works on some items in their order, so many at a time, until none is left or `goesOn` says no. */
export async function eachAtOnce<Item>(
  items: readonly Item[],
  most: number,
  work: (item: Item) => Promise<void>,
  goesOn: () => boolean,
): Promise<void> {
  let next = 0;
  const worker = async () => {
    while (next < items.length && goesOn()) await work(items[next++]);
  };
  await Promise.all(Array.from({ length: Math.min(most, items.length) }, worker));
}
