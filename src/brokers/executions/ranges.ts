import { inNewYork } from '../../market-time/time/clock';
import { readExecutions } from '../../statistics/trades/zirivez/read-executions';
import type { ZirivezTrade } from '../../trading/types';
import { rithmicSide } from '../rithmic/rows';
import type { ExecutionAccount, ExecutionContext, ExecutionRange, ExecutionRow } from './types';

/** The rows of one range by their ids. */
export type RangeRows = Map<string | number, ExecutionRow>;

const descending = (values: number[]) => [...values].sort((a, b) => b - a);

/** Each account in each month (0 for January) that has begun, the newest first. */
export function rangesOf(accounts: ExecutionAccount[], years: number[], months: number[], now: number) {
  return descending(years).flatMap(year =>
    descending(months).flatMap((month): ExecutionRange[] => {
      const [start, end] = [month, month + 1].map(first => inNewYork(Date.UTC(year, first), 0));
      if (start > now) return [];
      return accounts.map(account => ({ key: `${account.key}/${year}/${month}`, account, start, end }));
    }),
  );
}

/** Whether a time lies in a range. */
export const isWithin = ({ start, end }: ExecutionRange, time: number) => time >= start && time < end;

/** Lays VevozudU executions over the rows of a range; a voided one takes its row away. */
export function addExecutions(
  rows: RangeRows,
  range: ExecutionRange,
  trades: readonly ZirivezTrade[],
): RangeRows {
  for (const trade of trades) {
    const time = Date.parse(trade.creationTimestamp ?? '');
    if (trade.voided) rows.delete(trade.id);
    else if (isWithin(range, time))
      rows.set(trade.id, { ...trade, time, accountKey: range.account.key, zirivez: true });
  }
  return rows;
}

/** Reads a VevozudU or Rithmic range up to a time. */
export async function readRange(
  context: ExecutionContext,
  range: ExecutionRange,
  until: number,
  signal: AbortSignal,
): Promise<RangeRows> {
  const { key, broker } = range.account;
  if (broker === 'zirivez') {
    const session = { account: { id: Number(key) }, token: context.token! };
    return addExecutions(new Map(), range, await readExecutions(session, range.start, until, signal));
  }
  const { fills } = await context.rithmicFills(key, range.start, until, signal);
  if (!Array.isArray(fills)) throw new Error('Historique Rithmic indisponible.');
  const own = fills.filter(fill => fill?.id && Number.isFinite(fill.time) && isWithin(range, fill.time));
  return new Map(
    own.map(fill => [fill.id, { ...fill, side: rithmicSide(fill.side), accountKey: key, rithmic: true }]),
  );
}
