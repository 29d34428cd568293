import { calendarDay } from '../../../market-time/time/clock';
import type { ZirivezTrade } from '../../../trading/types';
import { searchTrades } from '../../../trading/zirivez/account/stats';

const chunk = 30 * calendarDay;

/** Reads an account's executions, 30 days after 30 days. Voided ones are among them; of repeats the last counts. */
export async function readExecutions(
  session: { account: { id: number }; token: string },
  start: number,
  end: number,
  signal: AbortSignal,
): Promise<ZirivezTrade[]> {
  const rows = new Map<number, ZirivezTrade>();
  for (let from = start; from < end; from += chunk) {
    signal.throwIfAborted();
    const trades = await searchTrades(session, from, Math.min(from + chunk, end), signal);
    if (!trades) throw new Error('Historique VevozudU indisponible.');
    for (const trade of trades) if (Number.isInteger(trade.id)) rows.set(trade.id, trade);
  }
  return [...rows.values()];
}
