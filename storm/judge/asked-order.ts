import type { Intent } from '../types';

/** The Market order that was asked for: its side as a sign, and its size. Not every stage names it. */
export function marketOrder({ order }: Pick<Intent, 'order'>): { sign: number; size: number } | undefined {
  const [side, size, type] = order?.split(' ') ?? [];
  return type === 'M' ? { sign: side === 'BUY' ? 1 : -1, size: Number(size) } : undefined;
}
