/*
 * Joins detected events to the counts of a historical table. nqStudyWithHistory keeps the events
 * of the given session that were known at `now`, finds the table block of that session for both
 * periods, and adds raw frequencies and what followed at the chosen horizon. tableKeys is the one
 * place where an event is turned into table keys, so the counts, the follow-up and the benchmarks
 * agree on them. If the table can't be used yet, the events are still listed.
 */
import { nqStudySession } from './sessions';
import { NQ_STUDY, type SessionBlock, type StudyTable, unpack } from './table';
import type {
  NqStudyEvidence,
  NqStudyPattern,
  StudyCounts,
  StudyFollowUp,
  StudyReading,
  StudySession,
} from './types';
import { isConfirmation, patternDirection, patternState, patternTitle } from './words';

const { columns, periods, horizons } = NQ_STUDY;

/**
 * The keys repeat the variant names that readNqStudyPullbacks gives its events. A name changed on
 * one side alone would find no cases.
 */
const levelIds: Record<string, string> = {
  'EMA 9': 'ema9',
  'EMA 10': 'ema10',
  'SMA 9': 'sma9',
  'SMA 10': 'sma10',
  'VWAP Globex': 'vwap-globex',
  'VWAP du segment': 'vwap-session',
};

/** Where the table keeps the cases of an event. */
function tableKeys({ setup, variant, side, state }: NqStudyPattern) {
  if (setup === 'Repli') return { family: 'pullback', id: levelIds[variant], moment: 'confirmed' };
  // '61,8%' becomes '61.8', the form in which the table writes its ids.
  if (setup === 'Fibonacci')
    return { family: 'fibonacci', id: variant.replace(',', '.').replace('%', ''), moment: 'rejection' };
  // Only confirmed events get as far as using this: a break that held looks up 'two-closes', and
  // the other breaks look up 'reentry'.
  const moment = state === 'held' ? 'two-closes' : 'reentry';
  return { family: 'breakout', id: side === 1 ? 'support' : 'resistance', moment };
}

/**
 * An upper edge belongs to the shallower band: 2 gives '0.25-2' and 2.25 gives '2-5'. A missing
 * depth becomes NaN and gives an empty key.
 */
function depthBand(depth = NaN): string {
  if (!Number.isFinite(depth) || depth < 0.25 - 1e-7) return '';
  return depth <= 2 ? '0.25-2' : depth <= 5 ? '2-5' : depth <= 8 ? '5-8' : '8+';
}

function fibonacciCounts(block: SessionBlock, id: string, period: string): StudyCounts | undefined {
  const { n, rejections } = unpack(columns.fibonacci, block.fibonacci?.[id]);
  return n ? { n, event: rejections, period, metric: 'Rejet' } : undefined;
}

function counts(block: SessionBlock, pattern: NqStudyPattern, period: string): StudyCounts | undefined {
  const { id } = tableKeys(pattern);
  if (pattern.setup === 'Fibonacci') return fibonacciCounts(block, id, period);
  if (pattern.setup === 'Repli') {
    const { n, confirmed } = unpack(columns.pullback, block.pullback?.[id]);
    return n ? { n, event: confirmed, period, metric: 'Repli confirmé' } : undefined;
  }
  const { n, reentries, p90Pts, closedBeyond, closedBeyondReentries } = unpack(
    columns.breakout,
    block.breakout,
  );
  if (!n) return undefined;
  const found: StudyCounts = { n, event: reentries, period, metric: 'Réintégration', p90Pts };
  // A narrower sample from the same block, added when its band has cases; the overall counts stand
  // without it.
  const depth = unpack(columns.depth, block.depth?.[depthBand(pattern.initialDepth)]);
  if (depth.n)
    found.depth = { n: depth.n, event: depth.reentries, label: 'Réintégration · profondeur comparable' };
  if (closedBeyond)
    found.closedBeyond = {
      n: closedBeyond,
      event: closedBeyondReentries,
      label: 'Réintégration après une clôture au-delà',
    };
  return found;
}

function followUp(
  block: SessionBlock,
  pattern: NqStudyPattern,
  period: string,
  horizon?: number,
): StudyFollowUp | undefined {
  // An event that isn't confirmed, or a request shorter than the shortest horizon, has no
  // follow-up.
  if (!horizon || !isConfirmation(pattern)) return undefined;
  const { family, id, moment } = tableKeys(pattern);
  const outcome = (name: string) => {
    const row = unpack(columns.outcome, block.outcomes?.[family]?.[id]?.[name]?.[horizon]);
    return row.valid > 0 ? row : undefined;
  };
  const own = outcome(moment);
  // The control row goes with pullbacks alone, and isn't given when the event has no valid
  // outcomes of its own.
  return own && { ...own, horizon, period, control: family === 'pullback' ? outcome('control') : undefined };
}

function benchmarks(block: SessionBlock, pattern: NqStudyPattern): StudyReading['benchmarks'] {
  if (pattern.setup !== 'Fibonacci') return [];
  // The touched level is left out of its own comparison: a touch of 61.8 is shown beside 55 and
  // 65. The figures come from the first period.
  return ['55', '61.8', '65'].flatMap(id => {
    const found = id !== tableKeys(pattern).id && fibonacciCounts(block, id, periods[0].label);
    return found ? { ...found, label: `${id.replace('.', ',')} %` } : [];
  });
}

/** The longest measured horizon within the asked one. */
export const studyHorizon = (request: number): number | undefined =>
  Number.isFinite(request) ? horizons.findLast(horizon => horizon <= request) : 15;

/** The events of a window that were known at `now`, with what the table says of them. */
export function nqStudyWithHistory(
  patterns: readonly NqStudyPattern[],
  now: number,
  session: StudySession | undefined,
  request = 15,
  hasMinutes = true,
  { meta, data }: StudyTable = NQ_STUDY,
): NqStudyEvidence {
  const horizon = studyHorizon(request);
  // A missing date parses to NaN, which makes this false and keeps the table out.
  const isEligible = now >= Date.parse(meta.availableFrom ?? '');
  const readings = patterns.flatMap((pattern): StudyReading | [] => {
    const { level, triggerTime, signalTime = triggerTime, sessionTime = triggerTime } = pattern;
    const own = pattern.session ?? nqStudySession(sessionTime);
    // Without a session no key matches, so the list comes out empty.
    if (!own || own.key !== session?.key || !Number.isFinite(level)) return [];
    // Leaves out what was not yet known at `now`, which matters when a past moment is replayed.
    if (!(triggerTime <= now && signalTime <= now)) return [];
    // An empty block stands in when the table isn't eligible or lacks the session, so that the
    // event is kept without counts.
    const blocks = periods.map(({ id }) => (isEligible && data[id]?.[own.key]) || {});
    // The order of `periods` matters: the first one is spread into the reading itself, the second
    // goes under `recent`.
    const [full, recent] = periods.map(({ label }, index) => ({
      raw: counts(blocks[index], pattern, label),
      forward: followUp(blocks[index], pattern, label, horizon),
    }));
    return {
      ...pattern,
      title: patternTitle(pattern),
      stateLabel: patternState(pattern),
      direction: patternDirection(pattern),
      session: own,
      ...full,
      recent,
      benchmarks: benchmarks(blocks[0], pattern),
    };
  });
  const { firstBar: start, lastBar: end, availableFrom, source, minuteBars } = meta;
  return {
    session,
    coverage: { start, end, availableFrom, periodLabel: periods[0].label, source, minuteBars },
    horizon,
    patterns: readings,
    summary: readings.some(({ forward }) => forward)
      ? 'Suivi historique brut · TP et SL à un ATR de l’entrée.'
      : undefined,
    status: !hasMinutes ? 'unavailable' : isEligible ? 'ready' : 'replay-ineligible',
  };
}
