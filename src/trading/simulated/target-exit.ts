import type { ExecutionBar } from './orders';

/** A take-profit or a stop at its price. */
export interface PricedTag {
  tag: string;
  price: number;
}

/** The level that a bar executes. A gap fills at the open, and a bar that reaches both kinds takes the stop. */
export function replayTargetExit(
  levels: readonly PricedTag[],
  side: 'long' | 'short',
  { o, h, l }: Pick<ExecutionBar, 'o' | 'h' | 'l'>,
): PricedTag | undefined {
  const reached = (high: number, low: number) =>
    levels.filter(({ tag, price }) =>
      tag.startsWith('TP') === (side === 'long') ? high >= price : low <= price,
    );
  const gapped = reached(o, o);
  const candidates = gapped.length ? gapped : reached(h, l);
  const stops = candidates.filter(({ tag }) => tag.startsWith('SL'));
  const [hit] = (stops.length ? stops : candidates).sort(
    (a, b) => Math.abs(a.price - o) - Math.abs(b.price - o),
  );
  return hit && { tag: hit.tag, price: gapped.length ? o : hit.price };
}
