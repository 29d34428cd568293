import { displayChartSeries } from '../../chart/series/displayed-series';
import type { MarketState } from '../../feeds/types';
import { mergeBars } from '../../market-time/candles/bars';
import { verifiedJournalCandleSource } from '../../market-time/candles/external-chart-history';
import { frames } from '../../market-time/time/frames';
import type { Bar, BarSeries } from '../../market-time/types';
import { barSuccession } from '../bar-succession';
import type { JournalSource } from '../types';
import { journalTradeBounds } from './session-bounds';

/** The units whose bars carry the levels of a trade. */
export const tradeUnits = frames.filter(({ key }) => ['1m', '5m', '15m', '30m'].includes(key));
const checkedCandles = 15;

interface JoinedMinutes {
  from: readonly unknown[];
  series: BarSeries;
}

const joined = new WeakMap<BarSeries, JoinedMinutes>();

/** The minutes of a market with those that were read again; a repaired one takes the place of the live one. */
function withRepaired(series: BarSeries | undefined, repaired: readonly Bar[]): BarSeries | undefined {
  if (!series || !repaired.length) return series;
  const { sessionMinutes = [], closed } = series;
  const from = [closed, sessionMinutes, sessionMinutes.length, sessionMinutes.at(-1), repaired];
  let known = joined.get(series);
  if (!known?.from.every((value, index) => value === from[index])) {
    const minutes = mergeBars(sessionMinutes, repaired, Infinity);
    // Always the same record: what is known of its minutes hangs on it.
    known = { from, series: Object.assign(known?.series ?? {}, series, { sessionMinutes: minutes }) };
    joined.set(series, known);
  }
  return known.series;
}

/** The feeds of the other brokers may drop minutes: only what all minutes of a candle say is trusted there. */
export const isRelayed = ({ feedProvider }: Pick<MarketState, 'feedProvider'>): boolean =>
  feedProvider === 'ibkr' || feedProvider === 'rithmic';

/**
 * The candles of a unit on which stops and targets may rest: closed, complete and of one contract, rebuilt from the
 * minutes where the feed's own can't be trusted. Other units are answered as the chart shows them.
 */
export function journalTradeCandleSource(
  state: MarketState | undefined,
  key: string,
  now: number,
  repaired: readonly Bar[] = [],
): JournalSource | undefined {
  const direct = displayChartSeries(state, key, now);
  const frame = tradeUnits.find(unit => unit.key === key);
  if (!state?.contract || !frame) return direct;
  const isUnsureReplay = state.replayTime !== undefined && Boolean(state.local || state.relayed);
  return verifiedJournalCandleSource({
    frame,
    direct,
    minuteSource: withRepaired(state.series.get('1m'), repaired),
    now,
    bounds: journalTradeBounds(state, frame, direct),
    verifyDirect: key !== '1m' && (isRelayed(state) || isUnsureReplay),
  });
}

/** Whether the last candles of a unit follow each other without a gap until now. */
export function areCandlesCurrent(closed: readonly Bar[], now: number, nasdaq: boolean): boolean {
  const recent = closed.slice(-checkedCandles);
  const last = recent[recent.length - 1];
  if (recent.length < checkedCandles) return false;
  const endOf = (bar: Bar) => bar.endTime ?? Number.NaN;
  if (!(now < 2 * endOf(last) - last.time)) return false;
  return recent.every((bar, index) => {
    const before = recent[index - 1];
    const succession = before ? barSuccession(endOf(before), bar.time) : 'joined';
    return succession === 'joined' || (nasdaq && succession === 'rested');
  });
}
