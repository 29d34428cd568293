import { isFirstOfContract, isWholeBar, soundPrices } from '../../market-time/candles/bars';
import { regressionLength } from '../../market-time/indicators/regression';
import { ibkrEquityBounds, type TradingHours } from '../../market-time/time/equity-bounds';
import type { Bar, Frame, Span } from '../../market-time/types';
import { analyzeCommentaryFrame } from '../analysis/analyze-frame';
import { unitFrame } from '../unit-window';
import { journalDirectionalReasons } from './directional';
import { equityTimes, globexTimes, type TradingTimes } from './past-openings';
import { snapshotJournalTradeReasons } from './snapshot';
import { isTime } from './stored-values';
import type { TradeReasonSnapshot } from './types';

/** The moment whose reasons are looked for, and the instrument. */
export interface PastMoment {
  asOf: number;
  tickSize?: number;
  /** A stock, with its regular hours by date. */
  equity?: boolean;
  regularHours?: TradingHours;
}

/** A unit with what tells where its bars begin and end. */
interface PastUnit extends TradingTimes {
  frame: Frame;
  width: number;
  boundsAt(time: number): Span | undefined;
}

/** A complete bar with its end. */
interface KnownBar {
  bar: Bar;
  end: number;
}

const readBars = 240;
const longestBreak = 7 * 86_400_000;

function pastUnit(frame: Frame, { equity, regularHours }: PastMoment): PastUnit {
  const times = equity ? equityTimes(regularHours) : globexTimes;
  const width = frame.minutes! * 60_000;
  return {
    ...times,
    frame,
    width,
    boundsAt(time) {
      const session = times.sessionAt(time);
      if (!session || frame.key === '1d') return session;
      if (frame.rolling) return time + width <= session.end ? { start: time, end: time + width } : undefined;
      if (equity) return ibkrEquityBounds(frame, time, regularHours);
      return { start: time, end: Math.min(time + width, session.end) };
    },
  };
}

/** The end of a bar that holds all the trading of its span in one contract and had ended by a time. */
function completeEnd(bar: Bar, { frame, boundsAt }: PastUnit, asOf: number): number | undefined {
  const { time, endTime, v = 0, firstTime, lastTime, firstTrade, lastTrade, hTime, lTime } = bar;
  const span = boundsAt(time);
  if (!span || span.start !== time || span.end > asOf) return undefined;
  const isOwnEnd = endTime === span.end || (endTime === undefined && !frame.rolling);
  const isForeign = bar.continuous || bar.fallbackSource !== undefined;
  if (!isOwnEnd || isForeign || isFirstOfContract(bar) || !isWholeBar(bar) || !soundPrices(bar))
    return undefined;
  const seen = [firstTime, lastTime, firstTrade, lastTrade, hTime, lTime];
  const isInside = seen.every(at => at === undefined || (at >= time && at <= span.end));
  return isInside && v >= 0 && v < Infinity ? span.end : undefined;
}

/** Whether nothing was traded between a bar and one that starts at a time. */
function leadsInto(
  { end }: KnownBar,
  start: number,
  { frame, width, tradingAt, restedBetween }: PastUnit,
): boolean {
  const gap = start - end;
  if (gap <= 0) return gap === 0;
  if (restedBetween(end, start)) return true;
  if (!frame.rolling || gap % width || gap > longestBreak) return false;
  for (let from = end; from < start; from += width) {
    const hours = tradingAt(from);
    if (hours && from + width <= hours.end) return false;
  }
  return true;
}

/** The newest complete bars before a time that follow each other in one contract, the newest first. */
function unbrokenBars(bars: readonly Bar[], unit: PastUnit, asOf: number): KnownBar[] {
  const started = bars.filter(({ time }) => time > 0 && time < asOf).sort((a, b) => a.time - b.time);
  const kept: KnownBar[] = [];
  let contract: string | undefined;
  for (let index = started.length - 1; index >= 0 && kept.length < readBars; index--) {
    const bar = started[index];
    const newer = kept.at(-1)?.bar;
    // Copies of a bar stand side by side: the last complete one counts.
    if (bar.time === newer?.time) continue;
    const end = completeEnd(bar, unit, asOf);
    if (end === undefined) continue;
    const code = bar.contractCode ?? bar.contractId ?? bar.localSymbol;
    contract ??= code;
    const known = { bar, end };
    if ((code && code !== contract) || (newer && !leadsInto(known, newer.time, unit))) break;
    kept.push(known);
  }
  return kept;
}

/** Whether no bar is missing between the newest one and a time. */
function isCurrent(newest: KnownBar, asOf: number, unit: PastUnit): boolean {
  const { frame, width, openingAfter } = unit;
  const { end } = newest;
  const age = asOf - end;
  if (age < width) return true;
  const opening = openingAfter(end);
  if (opening !== undefined && asOf >= opening && asOf < opening + width) return true;
  return Boolean(frame.rolling) && leadsInto(newest, asOf - (age % width), unit);
}

/**
 * The reasons that the journal would have given for a unit at a past time, from its closed bars alone. The bars may
 * overlap; with too few of them, or with a hole before that time, there are none.
 */
export function reconstructConsensusArguments(
  key: string,
  bars: readonly Bar[],
  moment: PastMoment,
): readonly TradeReasonSnapshot[] {
  const { asOf, tickSize = 0 } = moment;
  const frame = unitFrame(key);
  if (!frame?.minutes || !isTime(asOf) || !(tickSize > 0 && tickSize < Infinity)) return [];
  const unit = pastUnit(frame, moment);
  const known = unbrokenBars(bars, unit, asOf);
  if (known.length <= regressionLength || !isCurrent(known[0], asOf, unit)) return [];
  const closed = known.map(({ bar }) => bar).reverse();
  const row = analyzeCommentaryFrame(key, { closed }, closed.at(-1)!.c, undefined, {
    time: asOf,
    tickSize,
    includeProvisional: false,
  });
  // How the trader weighted the bias back then isn't known: these reasons have no weight.
  const ranking = { technical: {}, metrics: row };
  const { reasons } = journalDirectionalReasons([row], { ranking, asOf, scope: key });
  return snapshotJournalTradeReasons(reasons, asOf) ?? [];
}
