import { fieldsOf } from '../../shell/values/records';

/** The units that the relay charts. */
export const chartUnits: readonly string[] = ['M1', 'M5', 'M15', 'M30', 'H1', 'H4', 'D1'];

/** The most closed candles of a series. */
export const candleCount = 420;

/** One candle; its volume counts quotes, not trades. */
export interface CTraderCandle {
  time: number;
  o: number;
  h: number;
  l: number;
  c: number;
  v: number;
  /** The count isn't final: the candle is estimated from the bid. */
  volumePending: boolean;
}

/** The candles of one symbol and unit, as far as they come from one series of the relay. */
export interface CTraderSeries {
  symbol: string;
  period: string;
  epoch: string;
  bars: CTraderCandle[];
  current?: CTraderCandle;
}

function readBar(row: unknown, now: number): CTraderCandle | undefined {
  const { time, o, h, l, c, v, volumePending } = fieldsOf(row) as unknown as CTraderCandle;
  const isUsable =
    Number.isSafeInteger(time) &&
    time > 0 &&
    time <= now &&
    [o, h, l, c].every(Number.isFinite) &&
    Number.isSafeInteger(v) &&
    v >= 0 &&
    h >= Math.max(o, c) &&
    l <= Math.min(o, c);
  return isUsable ? { time, o, h, l, c, v, volumePending: volumePending === true } : undefined;
}

/** The series after an answer of the relay; a new epoch replaces all of it. Fails for an answer to another request. */
export function mergeCTraderChart(
  previous: CTraderSeries | undefined,
  reply: Record<string, unknown>,
  symbol: string,
  period: string,
  now: number,
): CTraderSeries {
  const { provider, schema, epoch, volumeKind } = reply;
  const isAsked =
    provider === 'ctrader' && schema === 1 && reply.symbol === symbol && reply.period === period;
  if (!isAsked || typeof epoch !== 'string' || !epoch || volumeKind !== 'ticks')
    throw new Error('La réponse du relais cTrader ne correspond pas au graphique demandé.');

  const continues = previous?.symbol === symbol && previous.period === period && previous.epoch === epoch;
  const closed = new Map(continues ? previous.bars.map(bar => [bar.time, bar]) : []);
  for (const row of [...(Array.isArray(reply.bars) ? reply.bars.slice(-candleCount) : []), reply.closed]) {
    const bar = readBar(row, now);
    if (bar && !bar.volumePending) closed.set(bar.time, bar);
  }
  const bars = [...closed.values()].sort((a, b) => a.time - b.time).slice(-candleCount);
  const current = readBar(reply.current, now);
  const isForming = current && current.time > (bars.at(-1)?.time ?? 0);
  return { symbol, period, epoch, bars, current: isForming ? current : undefined };
}
