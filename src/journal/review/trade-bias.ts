/*
 * Answers what the journal would say of a trade on a chosen set of units. The weights pick the
 * rows, a technical outlook is read from them and shifted by the session's bias, then the pass's
 * own adjustments turn it into the proposal. The strongest unit of that proposal, the primary,
 * decides where the foundation, the candle context and the exhaustion check are read. Everything
 * comes from one pass, so the plan's price and time belong to the same moment.
 */
import { minute } from '../../market-time/time/clock';
import { closedBiasHistory } from '../candles/closed-history';
import { rangeEntryContext } from '../outlook/entry-range';
import { commentaryOutlook } from '../outlook/horizon-outlook';
import { readFoundation } from '../pass/context';
import type { JournalPass } from '../pass/record';
import type { JournalReaders } from '../readers';
import { streakExhaustion } from '../readings/streak';
import { applySessionOutlook } from '../session/session-outlook';
import { sessionOddsText } from '../statistics/session-odds';
import { entryForecast } from '../trade/forecast-conflict';
import type { EntryReadings } from '../trade/types';
import type { JournalPlan, JournalRow } from '../types';
import { frameDuration } from '../unit-window';
import type { TradeBiasPlan, UnitWeights } from './types';

/** The units and the duration of a bias. */
export interface TradeBiasQuestion {
  weights: UnitWeights;
  resolution?: string;
  durationMs?: number;
  /** Stands in for the pass's own row of its unit. */
  override?: JournalRow;
}

/**
 * Used when the question gives neither a duration nor a resolution whose length is known.
 */
const usualDuration = 30 * minute;

/**
 * Picks the heaviest unit that has both a row and a finite direction; a neutral 0 still counts.
 * Equal weights keep the consensus order because the sort is stable. Without a consensus the whole
 * chain yields undefined.
 */
const primaryRow = ({ consensus }: JournalPlan) =>
  consensus?.units
    .filter(({ row, direction }) => row && Number.isFinite(direction))
    .toSorted((a, b) => b.weight - a.weight)[0]?.row;

function isExhausted(
  { market }: JournalPass,
  row: JournalRow,
  isOverride: boolean,
  side: number | undefined,
) {
  const source = market.sources.of(row.key);
  // An override must bring its own closed candles, since the source under the same key belongs to
  // the row it replaces.
  const closed = isOverride ? row.averageSource?.closed : source && closedBiasHistory(source);
  const run = streakExhaustion(
    closed ?? [],
    market.quote?.price,
    row.extremes ?? { oscillator: null },
    row.range,
  );
  // A run against the side, however stretched, doesn't count.
  return run.extreme === true && run.direction === side;
}

/** The bias of weighted units, adjusted as the journal's own, with the rows that it was read from. */
export function tradeBias(
  pass: JournalPass,
  entry: EntryReadings,
  { weights, resolution, durationMs, override }: TradeBiasQuestion,
  readers: Pick<JournalReaders, 'technicalRisk'>,
): { plan: TradeBiasPlan; rows: readonly JournalRow[] } {
  const { market, session, units, bias, context, trade } = pass;
  const { now, live, tickSize, settings } = market;
  const price = market.quote?.price;
  // The override takes effect only if its key is among the weights.
  const rows = Object.keys(weights).map(key => (key === override?.key ? override : units.chartRow(key)));
  const options = { horizon: '', frameWeights: weights, price, tickSize, settings };
  const technical = applySessionOutlook(commentaryOutlook(rows, units.dayLevels, options), session.bias, {
    horizon: resolution,
    durationMs,
  });
  // A duration of 0 falls through like a missing one.
  const duration = durationMs || (resolution && frameDuration(resolution)) || usualDuration;
  const proposal = bias.adjusted(technical, duration / minute);
  const primary = primaryRow(proposal);
  const studied = resolution ?? proposal.recent?.key ?? primary?.key;
  // Looks in the rows first so that an override is studied in place of the pass's row; a unit
  // outside the weights comes from the pass.
  const studiedRow = studied && (rows.find(({ key }) => key === studied) ?? units.chartRow(studied));
  const sessionOdds = studiedRow
    ? context.oddsFor(studied, studiedRow, proposal.recent, durationMs)
    : undefined;
  const range = live ? rangeEntryContext(technical, proposal, primary, price, now, tickSize) : undefined;
  // The proposal is spread first so that the fields below win over its own. The pass's readings
  // are copied, and their range is replaced even by undefined when the market isn't live.
  const plan: TradeBiasPlan = {
    ...proposal,
    durationMs,
    entry: { ...entry, range },
    entryReference: price,
    entryAsOf: now,
    sessionOdds,
    sessionOddsText: sessionOddsText(sessionOdds),
    forecast: entryForecast(trade?.forecast),
    technicalRisk: live ? readers.technicalRisk?.(now) : undefined,
    candleSequence: primary?.candleSequence,
    fibonacciContext: primary?.fibonacciContext,
    foundation: readFoundation(market, primary?.key ?? resolution),
    extreme: primary !== undefined && isExhausted(pass, primary, primary === override, proposal.direction),
  };
  return { plan, rows };
}
