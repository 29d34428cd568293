import { failureOf, RelayError } from '../../feeds/relays/relay-error';
import { calendarDay as day, minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { isTimeout, messageOf } from '../../shell/net/failures';
import { askRithmic, type RithmicRelay } from './relay';

const longest = 6 * day;

/** Fails unless a stretch of minutes can be asked for. */
export function checkMinuteSpan(start: number, end: number): void {
  const isWhole = Number.isSafeInteger(start) && Number.isSafeInteger(end);
  if (!isWhole || start <= 0 || end <= start || end - start > longest)
    throw new RelayError('Période de lecture 1 min invalide.');
}

/** The relay could not bring a page in time: a shorter one may come. */
function hasExpired(error: unknown): boolean {
  const { status } = failureOf(error);
  const isSessionGap =
    status === 502 && messageOf(error) === 'Données indisponibles dans la session Rithmic.';
  return status === 504 || isTimeout(error) || isSessionGap;
}

/** Reads the minutes of an expiry in [start, end) from a relay, in pages as long as it can bring them. */
export async function readMinutes(
  relay: RithmicRelay,
  symbol: string,
  start: number,
  end: number,
  signal?: AbortSignal,
): Promise<Bar[]> {
  const bars: Bar[] = [];
  for (let from = start; from < end; ) {
    signal?.throwIfAborted();
    const to = Math.min(end, from + (relay.historyWindow ?? longest));
    try {
      const query = { symbol, start: from, end: to };
      const call = { path: '/rithmic-history', query, signal };
      const page = await askRithmic<{ symbol: string; bars: Bar[] }>(relay, call);
      if (page.symbol !== symbol || !Array.isArray(page.bars))
        throw new RelayError('Réponse historique Rithmic invalide.');
      bars.push(...page.bars);
      from = to;
    } catch (error) {
      signal?.throwIfAborted();
      if (!hasExpired(error) || to - from <= day) throw error;
      relay.historyWindow = Math.floor((to - from) / (2 * minute)) * minute;
    }
  }
  return bars;
}
