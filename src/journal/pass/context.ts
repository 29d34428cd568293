/*
 * Gathers what surrounds a finished bias: consensus, range position, swings, long averages,
 * alignments and odds. It runs after the units and the bias, whose rows and plan it reads. The
 * unit of the chart decides which consensus and extension are shown, while the range, foundation
 * and odds follow the main unit of the bias. The fast average extension and the two voice cues are
 * read only while the market is live.
 */
import type { Bar } from '../../market-time/types';
import type { NewsBias } from '../adjustments/types';
import { orderBlockCueForVoice, swingFailureCueForVoice } from '../analysis/voice-cues';
import { perfectAverageChoices } from '../arguments/average-choices';
import { type FoundationCue, foundationAverageCue } from '../arguments/foundation-averages';
import { orderBlockReactionStatements } from '../arguments/setup-statements';
import { failedExtremeChoices, selectedSwingBreaks } from '../arguments/swing-choices';
import { journalConfluenceDetail } from '../arguments/texts';
import { timeframeConfluence } from '../arguments/unit-confluence';
import { closedBiasHistory } from '../candles/closed-history';
import { journalConsensusContext } from '../outlook/consensus-context';
import { commentaryRangePosition } from '../outlook/range-position';
import type { JournalReaders } from '../readers';
import { type FastAverageExtension, fastAverageExtension } from '../readings/fast-average-extension';
import type { JournalRow } from '../types';
import { candleFrameWindow } from '../unit-window';
import { frameName, horizonForChartFrame, studyUnit, usualUnit } from '../units';
import { leadUnit } from './bias';
import { createOddsReader } from './odds';
import type { PassBias, PassContext, PassMarket, PassUnits } from './record';

const minuteLength = 60_000;
/** Units whose long averages are looked for where the main one has too little history. */
const foundationUnits: readonly string[] = ['1d', 'last-4h', 'last-1h'];

/** What the context is read from beside the groups before it. */
export interface ContextNeeds {
  readers: JournalReaders;
  /** The chart's unit. */
  chartUnit: string;
  news?: NewsBias;
}

/** The closed bars of a unit as the chart knows them, with their archive. */
function closedHistory({ sources }: PassMarket, key: string): readonly Bar[] {
  // The chart's source comes first and the pass's own source stands in for it; with neither, the
  // history is empty and the averages find nothing.
  const source = sources.chart(key) ?? sources.of(key);
  return source ? closedBiasHistory(source) : [];
}

/**
 * Measures how far the quote has run from the fast average of closed bars. Without a source or a
 * quote there is no answer.
 */
function readExtension(
  { contract, now, quote, sources }: PassMarket,
  key: string,
  { archive }: JournalReaders,
): FastAverageExtension | undefined {
  const source = sources.of(key);
  if (!source || !quote) return undefined;
  const bars = closedBiasHistory(source);
  const { intervalMs, endFor } = candleFrameWindow(key, bars);
  const minutes = intervalMs / minuteLength;
  const last = bars.at(-1);
  // Minutes by which the bars are shifted from a whole multiple of their length. A 60-minute bar
  // that starts at 34,200,000 ms is at minute 570, and 570 % 60 gives a phase of 30. The archive
  // needs it to find bars cut at the same places.
  const phase = last ? Math.floor(last.time / minuteLength) % minutes : 0;
  const extension = fastAverageExtension(bars, {
    price: quote.price,
    asOf: now,
    frameMs: intervalMs,
    endFor,
    // Passed as a function so that the archive is asked only if the baseline is wanted; without an
    // archive it gives undefined.
    readBaseline: () => archive?.historicalFastAverageBaseline(contract, minutes, phase, now),
  });
  return extension && { ...extension, unit: frameName(key) };
}

/** The long averages of a unit, else those of the first longer one that has them. */
export function readFoundation(market: PassMarket, mainKey: string | undefined): FoundationCue | undefined {
  // A set keeps the order of insertion and drops repeats, so the main unit is tried first and not
  // a second time when it is itself one of the long ones.
  const keys = new Set(mainKey === undefined ? foundationUnits : [mainKey, ...foundationUnits]);
  for (const key of keys) {
    const cue = foundationAverageCue(key, closedHistory(market, key), market.quote?.price);
    if (cue) return cue;
  }
  return undefined;
}

/** The row whose averages are aligned: the main one, or the heaviest one of the general horizon. */
function alignedRow({ main, plan }: PassBias): JournalRow | undefined {
  if (main) return main;
  // Sorts a copy, because the recap belongs to the plan and others may rely on its order. The
  // heaviest row without aligned averages is passed over for the next one that has them.
  return plan.recap
    ?.toSorted((a, b) => b.baseWeight - a.baseWeight)
    .find(({ row }) => row && perfectAverageChoices(row).length)?.row;
}

/** Reads what surrounds the bias of a pass. */
export function readContext(
  market: PassMarket,
  units: PassUnits,
  bias: PassBias,
  { readers, chartUnit, news }: ContextNeeds,
): PassContext {
  const { now, live, tickSize, quote, choices } = market;
  const { plan, main, mainKey, rows } = bias;
  const chartHorizon = horizonForChartFrame(chartUnit);
  // A chart unit that leads to no horizon falls back on the main unit. On the general horizon that
  // is undefined too, and the extension is then left out.
  const selectedKey = chartHorizon === undefined ? mainKey : leadUnit(chartHorizon);
  const consensus = journalConsensusContext(plan, selectedKey, units.chartRow);
  const alignmentRow = alignedRow(bias);
  const oddsFor = createOddsReader(market, units, readers);
  // The general horizon has no main unit, so the odds take the unit of the plan's recent entry, or
  // the usual unit when there is none.
  const oddsKey = mainKey ?? plan.recent?.key ?? usualUnit;
  // Outside live mode the cues stay undefined. Units that are switched off give the confluence no
  // direction, and their rows are not even read. The odds reader is handed on with its result so
  // that later readers can ask about other units.
  return {
    displayedFrame: chartUnit,
    selectedKey,
    consensus,
    confluenceDetail: journalConfluenceDetail(consensus.confluence, consensus.timeframes),
    extension: live && selectedKey !== undefined ? readExtension(market, selectedKey, readers) : undefined,
    range: commentaryRangePosition(plan, main, quote?.price, { now, tickSize }),
    swings: selectedSwingBreaks(rows),
    orderBlock: live ? orderBlockCueForVoice(rows, orderBlockReactionStatements) : undefined,
    swingFailure: live ? swingFailureCueForVoice(rows, failedExtremeChoices) : undefined,
    foundation: readFoundation(market, mainKey),
    alignments: alignmentRow ? perfectAverageChoices(alignmentRow) : [],
    alignmentRow,
    unitConfluence: timeframeConfluence(studyUnit(bias), key =>
      choices.enabled(key) ? units.row(key).direction : undefined,
    ),
    news,
    odds: oddsFor(oddsKey, main ?? units.row(oddsKey), plan.recent),
    oddsFor,
  };
}
