import type { BracketGroup } from '../../targets/types';

interface Portion {
  tag?: string;
  quantity: number;
}

/** Shares the contracts among the levels of one kind; the nearest ones get what is left over. */
function portions(contracts: number, levels: readonly { tag?: string }[], prefix: string): Portion[] {
  const all = new Set(levels.flatMap(({ tag }) => (tag?.startsWith(prefix) ? [tag] : [])));
  const tags = [...all].sort().slice(0, contracts);
  if (!tags.length) return [{ quantity: contracts }];
  const share = Math.floor(contracts / tags.length);
  return tags.map((tag, i) => ({ tag, quantity: share + (i < contracts % tags.length ? 1 : 0) }));
}

/** Splits an order into groups with one take-profit and one stop each; none for an unusable quantity. */
export function allocateBracket(contracts: number, levels: readonly { tag?: string }[]): BracketGroup[] {
  if (!Number.isSafeInteger(contracts) || contracts < 1) return [];
  const targets = portions(contracts, levels, 'TP');
  const stops = portions(contracts, levels, 'SL');
  const groups: BracketGroup[] = [];
  while (targets.length && stops.length) {
    const quantity = Math.min(targets[0].quantity, stops[0].quantity);
    groups.push({ quantity, tp: targets[0].tag, sl: stops[0].tag });
    for (const list of [targets, stops]) {
      list[0].quantity -= quantity;
      if (!list[0].quantity) list.shift();
    }
  }
  return groups;
}

/** How many contracts each level of the groups carries. */
export function bracketQuantities(groups: readonly BracketGroup[]): Map<string, number> {
  const quantities = new Map<string, number>();
  for (const { quantity, tp, sl } of groups)
    for (const tag of [tp, sl]) if (tag) quantities.set(tag, (quantities.get(tag) ?? 0) + quantity);
  return quantities;
}
