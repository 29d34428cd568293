/*
 * Turns the live state of one followed unit into a spoken bias and a list of signals sorted by
 * priority. It first settles whether the bias can be judged; if not, only a sliding window may
 * still be described. Otherwise it works out the drivers, the entry guard, the trade and the
 * counter candle, and gathers them in one moment object. The breakout and the archived window are
 * computed once from that moment and handed to the signal builders that share them.
 */
import { hasAllTrades } from '../../../market-time/candles/bars';
import { slotStart } from '../../../market-time/candles/external-chart-history';
import { technicalFactors } from '../../analysis/bias-weights';
import { visualCue } from '../../analysis/visual-cues';
import { realtimeUnit } from '../../analysis/voice-cues';
import type { VoicePart } from '../../arguments/types';
import { currentRangeBar } from '../../outlook/range-position';
import type { JournalPass } from '../../pass/record';
import { journalEntryGuard } from '../../trade/entry/entry-guards';
import type { JournalRow, TechnicalVotes } from '../../types';
import { candleFrameWindow } from '../../unit-window';
import { realtimeStrength, realtimeTrend } from '../../words';
import { rollingFourHourVoiceDescription } from '../report/top-down';
import type { LiveReading } from '../types';
import { marketSignals } from './market-signals';
import { type CounterCandle, type LiveMoment, unitSignal } from './moment';
import { archivedWindow, sessionSignals } from './session-signals';
import { realtimeTradePart } from './trade-part';
import { tradeSignals, unitBreakout } from './trade-signals';

const namedDrivers = 2;
/** Part of a tick that a body must have to count. */
const leastBody = 0.99;

/** The factors that carry the bias of a unit, the strongest first. */
function biasDrivers(
  { biasVotes, direction = 0 }: JournalRow,
  weights: Readonly<Record<string, number>>,
): string[] {
  // A vote counts with its weight, and only when it has the sign of the bias. For direction -1,
  // influences of -3, +5 and -2 leave -3 and then -2. With direction 0 every product is 0, so a
  // mixed bias names no driver. map makes a new array, so the sort leaves technicalFactors as it
  // was.
  return technicalFactors
    .map(([key, label]) => ({
      label,
      influence: (biasVotes?.[key as keyof TechnicalVotes] ?? 0) * (weights[key] ?? 0),
    }))
    .filter(({ influence }) => influence * direction > 0)
    .sort((a, b) => Math.abs(b.influence) - Math.abs(a.influence))
    .slice(0, namedDrivers)
    .map(({ label }) => label.split(' · ')[0]);
}

/** The candle that goes against the trend of its unit: the one of now, else the last one. */
function counterCandle(
  { candle, direction = 0 }: JournalRow,
  {
    bar,
    last,
    intervalMs,
    now,
    tickSize,
    end,
  }: Pick<LiveMoment, 'bar' | 'last' | 'intervalMs' | 'now' | 'tickSize'> & {
    end(bar: LiveMoment['bar']): number;
  },
): CounterCandle | undefined {
  // Only a missing candle trend falls back to the direction of the row. A candle trend of 0 is
  // kept, and then nothing can be against it.
  const trend = candle?.trend ?? direction;
  if (!trend) return undefined;
  // With a tick of 0.25 the body must reach 0.2475, so a one-tick body still counts when rounding
  // leaves it slightly short.
  if (candle?.divergent && hasAllTrades(bar) && Math.abs(candle.body) >= leastBody * tickSize)
    return { bar, trend, forming: candle.forming };
  // When both names hold the same bar it has just been turned down above, so it isn't tried again
  // as the last one.
  if (!last || last === bar || !hasAllTrades(last)) return undefined;
  const age = now - end(last);
  // The last candle counts for one interval after its end: on 5 minutes, one that closed 2 minutes
  // ago does and one that closed 5 minutes ago doesn't. In an uptrend, an open of 20010 and a
  // close of 20000 give -10, hence opposed.
  const isOpposed = age >= 0 && age < intervalMs && (last.c - last.o) * trend < 0;
  return isOpposed ? { bar: last, trend, forming: false } : undefined;
}

function biasPart(row: JournalRow, drivers: readonly string[], rolling: string | undefined): VoicePart {
  const { key, direction = 0, strength, averageSource } = row;
  const unit = realtimeUnit(row);
  const force = direction && strength ? ` ${realtimeStrength(strength)}` : '';
  const bias = `Sur ${unit}, biais technique ${realtimeTrend(direction)}${force}.`;
  const text = rolling ? `${bias} ${rolling}` : bias;
  // The id holds direction and strength but not the text, so new figures in the window description
  // keep it. A mixed bias drops its strength, which isn't spoken either.
  return {
    id: [key, direction, direction ? strength : 'mixte'].join(':'),
    text,
    audioSection: 'trend',
    visual: visualCue(row, `Biais technique · ${unit}`, {
      summary: [text, ...drivers],
      candle: rolling ? averageSource?.current : undefined,
    }),
  };
}

/** The bias of a sliding window that can't be judged yet: what is known of it. */
function windowPart(row: JournalRow, rolling: string): VoicePart {
  const { key, rollingWindow, averageSource } = row;
  const text = `${realtimeUnit(row)}. ${rolling}`;
  // `partial` is part of the id, so a change in the completeness of the window makes a new
  // announcement.
  return {
    id: [key, rollingWindow?.kind, rollingWindow?.partial].join(':'),
    text,
    audioSection: 'trend',
    visual: visualCue(row, 'Fenêtre glissante', { summary: [text], candle: averageSource?.current }),
  };
}

/**
 * What the live market is worth saying of the followed unit: its bias, and what has just happened, the most important
 * first. Nothing while nobody listens or its quote is old.
 */
export function realtimeTechnicalReading(
  pass: JournalPass,
  includes: (section: string) => boolean = () => true,
): LiveReading | undefined {
  const { market, trade } = pass;
  const { now, tickSize = 0, quote, settings } = market;
  const realtime = trade?.realtime;
  if (!realtime || !quote) return undefined;
  const { row } = realtime;
  const { direction } = row;
  const rolling = rollingFourHourVoiceDescription(row);
  const current = currentRangeBar(row, now);
  // A missing direction differs from 0: 0 is a mixed bias and goes on, undefined means that no
  // bias is known.
  if (direction === undefined || row.partial || !current)
    return rolling ? { bias: windowPart(row, rolling), signals: [] } : undefined;

  const { price } = quote;
  const { intervalMs, endFor, last, rolling: isSliding } = candleFrameWindow(row.key, row.averageSource);
  const { bar } = current;
  const drivers = biasDrivers(row, settings.technical);
  const entry = journalEntryGuard(trade.entry, direction, price, now);
  // A refused entry leaves `part` undefined. The same happens when the trade doesn't suit the unit
  // or the price, and the wait signal then takes its place.
  const part = entry.allowed ? realtimeTradePart(pass, row, price) : undefined;
  const moment: LiveMoment = {
    pass,
    row,
    direction,
    price,
    now,
    tickSize,
    realtime,
    bar,
    last,
    intervalMs,
    entry,
    includes,
    unit: realtimeUnit(row),
    trade: part && { ...part, visual: { ...part.visual, summary: [part.text!, ...drivers] } },
    counter: counterCandle(row, { bar, last, intervalMs, now, tickSize, end: endFor }),
    // The start of a sliding unit's bars moves with the clock. Taking the slot start instead keeps
    // ids built from it from changing each minute; an undefined time passes through.
    eventTime: time => (isSliding && time !== undefined ? slotStart(time, intervalMs) : time),
  };
  const breakout = unitBreakout(moment);
  const past = archivedWindow(moment);
  const signals = [
    ...tradeSignals(moment, breakout),
    ...marketSignals(moment, breakout, past).map(signal => unitSignal(moment, signal)),
    ...sessionSignals(moment, past),
  ];
  // The sort is stable, so signals of equal priority stay in the order trade, market, session.
  // Each signal needs a priority, or the subtraction gives NaN.
  signals.sort((a, b) => b.priority! - a.priority!);
  return { bias: biasPart(row, drivers, rolling), signals };
}
