import { errorStatus } from '../../feeds/history-request';
import { readFailure } from '../../statistics/trades/zirivez/read-failure';
import { type RangeRows, readRange } from './ranges';
import type { ExecutionContext, ExecutionRange } from './types';

/** What is known of one VevozudU or Rithmic range. */
export interface LoadedMonth {
  rows?: RangeRows;
  /** It was read after its end, and is never read again. */
  complete?: boolean;
  loading?: boolean;
  error?: string;
}

/** By the key of their range. */
export type LoadedMonths = Map<string, LoadedMonth>;

const refusals = new Map<number | undefined, string>([
  [429, 'VevozudU limite les requêtes. Réessaie avec Afficher.'],
  [401, 'Session VevozudU expirée.'],
]);

/** Reads the ranges that aren't complete, one after another. A failure keeps the rows that were there. */
export async function loadMonths(
  months: LoadedMonths,
  ranges: ExecutionRange[],
  context: ExecutionContext,
  signal: AbortSignal,
  changed: () => void,
): Promise<void> {
  const wanted = ranges.filter(({ key, account }) => account.broker !== 'ibkr' && !months.get(key)?.complete);
  const mark = ({ key }: ExecutionRange, news: LoadedMonth) =>
    months.set(key, { rows: months.get(key)?.rows, ...news });
  for (const range of wanted) mark(range, { loading: true });
  for (const [index, range] of wanted.entries()) {
    const until = Math.min(range.end, Date.now() + 1);
    try {
      const rows = await readRange(context, range, until, signal);
      if (signal.aborted) return;
      mark(range, { rows, complete: until === range.end });
    } catch (failure) {
      if (signal.aborted) return;
      const refusal = refusals.get(errorStatus(failure));
      if (refusal) {
        for (const rest of wanted.slice(index)) mark(rest, { error: refusal });
        return changed();
      }
      mark(range, { error: `${range.account.name} · ${readFailure(failure)}` });
    }
    changed();
  }
}
