import type { Bar } from '../../../market-time/types';
import { closedBiasHistory } from '../../candles/closed-history';
import { rangeEntryContext } from '../../outlook/entry-range';
import type { JournalPass, PassMarket } from '../../pass/record';
import { type DailyFibonacciReaction, dailyFibonacciReaction } from '../../readings/daily-fibonacci';
import type { JournalRow, JournalSource } from '../../types';
import { candleFrameWindow } from '../../unit-window';
import type { EntryLevel, EntryReadings, ReversalBlock } from '../types';
import { journalReversalEntryBlock } from './reversal-block';

/** The unit in which a trade is worked, with its source. */
export interface ExecutionUnit {
  key: string;
  source?: JournalSource;
  /** Its closed bars, the archive's included. */
  bars: readonly Bar[];
}

/** How the market reacts to the retracement of its day. */
function readDailyFibonacci(
  { now, quoted, quote, tickSize = 0, day }: PassMarket,
  { key, source, bars }: ExecutionUnit,
): DailyFibonacciReaction | undefined {
  if (!quoted || !quote || !day) return undefined;
  return dailyFibonacciReaction(
    day,
    { closed: bars, current: source?.current },
    {
      now,
      price: quote.price,
      tickSize,
      endFor: candleFrameWindow(key, bars).endFor,
      dailyEnd: candleFrameWindow('1d', [day]).endFor(day),
    },
  );
}

/** The reversal that still holds against a side, on the chart's unit or that of the setup; a closed one counts more. */
function readReversal(market: PassMarket, keys: Iterable<string>): ReversalBlock | undefined {
  const { now, live, quote, tickSize, sources } = market;
  if (!live || !quote) return undefined;
  let pending: ReversalBlock | undefined;
  for (const key of keys) {
    const source = key === 'tick' ? undefined : (sources.chart(key) ?? sources.of(key));
    if (!source) continue;
    const bars = closedBiasHistory(source);
    const { endFor } = candleFrameWindow(key, bars);
    const block = journalReversalEntryBlock(bars, { now, tickSize, endFor, current: source.current });
    if (!block || !((quote.price - block.invalidation) * block.side < 0)) continue;
    if (!block.pending) return block;
    pending ??= block;
  }
  return pending;
}

/** Reads everything that may forbid a new entry now. */
export function readEntryReadings(
  { market, bias, context }: JournalPass,
  setupRow: JournalRow,
  execution: ExecutionUnit,
): EntryReadings {
  const { now, live, quote, tickSize } = market;
  return {
    confluence: context.consensus.confluence,
    extension: context.extension,
    reversal: readReversal(market, new Set([context.displayedFrame, setupRow.key])),
    dailyFibonacci: readDailyFibonacci(market, execution),
    range: live
      ? rangeEntryContext(bias.technical, bias.plan, setupRow, quote?.price, now, tickSize)
      : undefined,
  };
}

/** The supports or the resistances of a unit that the market has tested. */
export function testedLevels(row: JournalRow | undefined, field: 'l' | 'h'): readonly EntryLevel[] {
  const levels = row?.priceLevels?.levels.filter(level => level.field === field) ?? [];
  return levels.map(({ price, count }) => ({ price, count }));
}
