/*
 * Turns a journal pass into a function that reads the bias of one unit by its key. It first
 * settles which bars and price were known, then takes the cheapest way to a row: the one the pass
 * already has, that row judged again, or a new analysis. The reading keeps hold of the row and the
 * pass, so its reasons can be worked out later for the same moment.
 */
import type { Bar } from '../../../market-time/types';
import { judgeAgain } from '../../analysis/analyze-frame';
import { chartBiasLogSource } from '../../outlook/causal-source';
import type { CausalSource } from '../../outlook/types';
import type { JournalPass } from '../../pass/record';
import type { AnalyzeUnit } from '../../pass/unit-analysis';
import { journalDirectionalReasons } from '../../reasons/directional';
import { snapshotJournalTradeReasons } from '../../reasons/snapshot';
import type { JournalRow } from '../../types';
import type { ReadUnitBias } from '../types';

/**
 * Bars are compared by identity, not by value, so an equal copy counts as another list. Without a
 * second list the answer is false.
 */
const isSameList = (one: readonly Bar[], other: readonly Bar[] | undefined) =>
  one === other || (one.length === other?.length && one.every((bar, index) => bar === other[index]));

/** Whether the pass has read a unit at this very price and from these very bars. */
function isReadFrom(
  { reference, averageSource }: JournalRow,
  { closed, current }: CausalSource,
  price: number,
): boolean {
  return (
    reference === price && averageSource?.current === current && isSameList(closed, averageSource?.closed)
  );
}

/** Reads the bias of the chart's units from what was known at the time of a pass, their forming candles included. */
export function createBiasLogReader(analyze: AnalyzeUnit): (pass: JournalPass) => ReadUnitBias {
  function readRow(key: string, { market, units, session }: JournalPass): JournalRow | undefined {
    const { sources, now, tickSize, equity, state, settings } = market;
    const source = chartBiasLogSource(key, sources.chart(key) ?? sources.of(key), now);
    if (!source) return undefined;
    const { closed, current } = source;
    // The close of the forming candle, or else of the last closed bar, so one of the two must
    // exist.
    const price = (current ?? closed[closed.length - 1]).c;
    const known = units.rows.find(row => row.key === key);
    const options = {
      time: now,
      tickSize,
      equity,
      regularHours: state?.regularHours,
      sessionVwap: session.vwap,
      includeProvisional: current !== undefined,
      chartBiasLog: true,
    };
    // A row from other bars or another price can't be reused, even in part.
    if (!known || !isReadFrom(known, source, price)) return analyze(key, source, price, options);
    // Here the forming candle also votes where the journal waits for more of them.
    const isWhole = !current || known.candlePressure !== undefined;
    return isWhole ? known : judgeAgain(known, source, { ...options, biasSettings: settings });
  }

  return pass => key => {
    const row = readRow(key, pass);
    // Only a missing direction means no reading; 0 is a neutral bias and goes on.
    if (row?.direction === undefined) return undefined;
    const { direction, strength, averageSource } = row;
    const { now, settings } = pass.market;
    const forming = averageSource?.current;
    return {
      direction,
      strength,
      forming: forming && {
        move: forming.c - forming.o,
        count: key === 'tick' ? forming.count : undefined,
      },
      // Left until asked, as the timeline calls it only when an entry begins. It uses the time of
      // the pass, not that of the call.
      reasons() {
        const ranking = { technical: settings.technical, metrics: row };
        const { reasons } = journalDirectionalReasons([row], { ranking, asOf: now, scope: key });
        return snapshotJournalTradeReasons(reasons, now);
      },
    };
  };
}
