import type { Court } from './types';

/** Writes down what happened in a run, for whoever reads a breach. */
export function createStory(court: Court) {
  const lines: string[] = [];
  const start = court.time.now();
  const seen = new Map<string, string>();
  const write = (text: string) =>
    lines.push(`${((court.time.now() - start) / 1000).toFixed(2).padStart(7)}  ${text}`);
  function follow(name: string, state: string): void {
    if (seen.get(name) !== state) write(`${name}: ${state || 'nothing'}`);
    seen.set(name, state);
  }
  const counted = new Map<string, number>();
  function grown<Item>(name: string, items: readonly Item[], tell: (item: Item) => string): void {
    for (const item of items.slice(counted.get(name) ?? 0)) write(`${name}: ${tell(item)}`);
    counted.set(name, items.length);
  }
  return {
    write,
    lines,
    look(): void {
      grown('broker got', court.arrivals, ({ what }) => what);
      const orders = court.book.openOrders(court.account);
      const described = orders.map(({ id, side, kind, size, filled, limit, stop }) =>
        [`#${id}`, side, size - filled, kind, stop ?? limit ?? ''].join(' '),
      );
      follow(
        'book',
        `${court.book.position(court.account, court.symbol)?.quantity ?? 0} | ${described.join(', ')}`,
      );
      for (const { name, owner, alarms, messages, warnings } of court.windows) {
        if (!owner.alive) continue;
        grown(`${name} rings`, alarms, ({ text }) => text);
        grown(`${name} says`, messages, ({ text }) => text);
        follow(
          `${name} warns`,
          warnings()
            .map(({ text, urgent }) => `${urgent ? '!' : ''}${text}`)
            .join(' / '),
        );
      }
      for (const [index, { results, kind }] of court.intents.entries())
        grown(`${kind} ${index + 1}`, results, ({ outcome, text }) => `${outcome} · ${text}`);
    },
  };
}
