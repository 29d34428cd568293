/*
 * Reads the bias of the closed days from two sources, the archive and the loaded daily unit, and
 * builds from it a row of the daily unit. The reader that `createDailyBias` returns holds one
 * answer and gives the same object back until its fingerprint changes, so one reader has to be
 * kept across passes.
 */
import { minute } from '../../market-time/time/clock';
import { tradeDayClock } from '../../shell/formats';
import { analyzeCommentaryFrame } from '../analysis/analyze-frame';
import { historyAnalysis } from '../analysis/history-analysis';
import type { PassMarket } from '../pass/record';
import type { JournalReaders } from '../readers';
import { journalDailyContext } from '../statistics/daily-context';
import type { DailyBiasContext } from '../statistics/types';
import type { JournalRow } from '../types';

/** The bias of the closed days, and the daily unit as they alone show it. */
export interface ClosedDailyBias {
  context: DailyBiasContext;
  row?: JournalRow;
}

const keptDays = 160;

function closedDailyRow({ bars, biasDirection }: DailyBiasContext, { tickSize, settings }: PassMarket) {
  // There is a row only when the days gave a direction and at least one bar.
  const last = bars.at(-1);
  if (biasDirection === undefined || !last) return undefined;
  const history = historyAnalysis(bars.slice(0, -1), bars, tickSize);
  const options = { time: last.endTime, tickSize, biasSettings: settings };
  // The direction and the label come after the spread, so they replace those of the analysis.
  return {
    ...analyzeCommentaryFrame('1d', { closed: bars }, last.c, history, options),
    direction: biasDirection,
    label: `Daily clôturé · ${tradeDayClock(last.endTime)}`,
  };
}

/** Reads the daily bias again only when its minute, its days or the trader's weights have changed. */
export function createDailyBias(
  readers: Pick<JournalReaders, 'archive'>,
): (market: PassMarket) => ClosedDailyBias {
  let known: (ClosedDailyBias & { fingerprint: string }) | undefined;
  return market => {
    const { now, nasdaq, settings, sources } = market;
    const answer = (nasdaq && readers.archive?.historicalDailyBars(now)) || { bars: [] };
    const archive = { ...answer, bars: answer.bars.slice(-keptDays) };
    const whole = sources.of('1d');
    // Bars that start at `now` or later are cut off. If none starts earlier, -1 + 1 gives 0 and
    // the slice is empty; otherwise up to 160 bars before that point remain.
    const end = (whole?.closed.findLastIndex(({ time }) => time < now) ?? -1) + 1;
    const source = whole && { ...whole, closed: whole.closed.slice(Math.max(0, end - keptDays), end) };
    const { closed, current, partial, incomplete } = source ?? {};
    // Of the current bar only its time counts. A price that moves within the minute therefore
    // causes no new reading, while the next minute does.
    const inputs = [Math.floor(now / minute), settings, archive, closed, current?.time, partial, incomplete];
    const fingerprint = JSON.stringify(inputs);
    if (known?.fingerprint !== fingerprint) {
      const context = journalDailyContext(archive, source, { asOf: now, settings });
      known = { fingerprint, context, row: closedDailyRow(context, market) };
    }
    return known;
  };
}
