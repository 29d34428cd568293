/*
 * Turns a submitted form into the plain settings of a run, and tells what a price step is worth.
 * The reading of the form comes first, as it needs no market data, and its result shows whether a
 * strategy uses a unit finer than its source. The price terms wait for the loaded history, which
 * says what was traded. Ranges and required fields are not checked here: checkSubmission does that
 * before.
 */
import type { Contract } from '../../feeds/types';
import { readTradeBiasSelection } from '../../journal/bias-table/trade-bias-form';
import type { BiasStrength } from '../../journal/types';
import { commentaryFrames, horizonLabels } from '../../journal/units';
import { sessions } from '../../market-time/time/named-sessions';
import { candleFilters } from '../form/candle-filters';
import { biasPrefix } from '../form/markup';
import { supportsFrame } from '../frames';
import type { BacktestConfig, CandleFilter } from '../run/types';
import { type Submission, sourceOf, sourceResolution, textOf } from './submission';
import type { BacktestServices } from './types';

/** The part of a configuration that is known before anything is loaded. */
export type StrategySettings = Omit<
  BacktestConfig,
  'instrument' | 'endsAtRollover' | 'tickSize' | 'pointValue' | 'events'
>;

/**
 * The price step when the traded instrument is known by name alone.
 */
const usualTick = 0.25;

/**
 * Minutes since midnight of an "HH:MM" text: "22:00" gives 1320. An empty text gives 0, the same
 * as midnight.
 */
const minuteOf = (time: string) => Number(time.slice(0, 2)) * 60 + Number(time.slice(3, 5));

/** Reads a submitted form, with the journal's settings of this moment. */
export function readSettings(
  { data, entry, exit, start, end }: Submission,
  journal: Pick<BacktestServices, 'journalUnitEnabled' | 'journalWeights'>,
): StrategySettings {
  const text = <Value extends string>(name: string) => textOf(data, name) as Value;
  // A missing or empty field reads as 0, because Number('') is 0; other text that is no number
  // gives NaN.
  const number = (name: string) => Number(text(name));
  // Sums three fields into ms: 1 in H and 5 in S give (3600 + 0 + 5) * 1000 = 3,605,000.
  const duration = (name: string) =>
    (number(`${name}H`) * 3600 + number(`${name}M`) * 60 + number(`${name}S`)) * 1000;
  // The form sends positions in the sessions list, so its markup must number them in the same
  // order.
  const hours = data.getAll('session').map(index => sessions[Number(index)]);
  // Stays an empty string without a start, which the spread below skips. The end may be lower than
  // the start: 22:00 to 01:30 becomes [1320, 90].
  const custom = text('customStart') && {
    start: minuteOf(text('customStart')),
    end: minuteOf(text('customEnd')),
  };
  // The bounds come from the submission, not from the form's text, which only tells minutes. The
  // weights are cloned so that later changes in the journal can't alter this run.
  const settings: StrategySettings = {
    start,
    end,
    resolution: sourceResolution(sourceOf(data), text('resolution')),
    source: sourceOf(data),
    side: number('side'),
    capital: number('capital'),
    quantity: number('quantity'),
    maximum: number('maximum'),
    margin: number('margin'),
    leverage: number('leverage'),
    scale: data.has('scale'),
    fee: number('fee'),
    slippage: number('slippage'),
    swing: data.has('swing'),
    cutoff: minuteOf(text('cutoff')),
    loser: duration('loser'),
    winner: duration('winner'),
    sessions: [...hours, ...(custom ? [custom] : [])].map(span => [span.start, span.end]),
    eventPolicies: {},
    biasStrengths: Object.fromEntries(
      Object.keys(horizonLabels).map(key => [key, data.getAll(`bias-${key}`) as BiasStrength[]]),
    ),
    biasFrames: commentaryFrames.map(({ key }) => key).filter(key => journal.journalUnitEnabled(key)),
    marketBiasWeights: structuredClone(journal.journalWeights()),
    biasSelection: readTradeBiasSelection(data, biasPrefix),
    biasEntryEnabled: data.has('biasEntryEnabled'),
    entry,
    exit,
    stop: number('stop'),
    target: number('target'),
    stopJoin: text('stopJoin'),
    targetJoin: text('targetJoin'),
    atrFactor: number('atrFactor'),
    atrLength: number('atrLength'),
    atrFrame: text('atrFrame'),
  };
  // A kind that isn't ticked gets no policy at all, and launchBacktest takes that absence to mean
  // that no such events are wanted.
  for (const kind of ['news', 'earnings'] as const)
    if (data.has(`${kind}Use`))
      settings.eventPolicies[kind] = {
        allow: data.has(`${kind}Allow`),
        before: number(`${kind}Before`),
        after: number(`${kind}After`),
        cap: number(`${kind}Cap`),
      };
  for (const { name, measure } of candleFilters)
    if (data.has(`${name}Use`))
      settings[`${name}Filter`] = {
        frame: text(`${name}Frame`),
        bar: text<CandleFilter['bar']>(`${name}Bar`),
        comparison: text<CandleFilter['comparison']>(`${name}Comparison`),
        threshold: number(`${name}Threshold`),
        ...(measure && { measure: text<'points' | 'percent'>(`${name}Measure`) }),
      };
  return settings;
}

/** The first unit that a strategy names and its source can't give. */
export function unsupportedFrame(settings: StrategySettings): string | undefined {
  // Entry rules don't count when the bias decides the entry, so their units can't block the run.
  const rules = [...(settings.biasEntryEnabled ? [] : settings.entry), ...settings.exit];
  // The order decides which unit is named first. An ATR factor of 0 leaves its unit out. With bars
  // of 60,000 ms, "30s" is refused since 30,000 is shorter; with trades, at 0, it passes.
  return [
    ...rules.map(({ frame }) => frame),
    ...(settings.atrFactor ? [settings.atrFrame] : []),
    ...candleFilters.flatMap(({ name }) => settings[`${name}Filter`]?.frame ?? []),
  ].find(frame => !supportsFrame(frame, settings.resolution));
}

/** The name and the price steps of a contract, or of "NQ" or "MNQ". */
export function priceTerms(traded: Contract | string) {
  if (typeof traded === 'string')
    return { instrument: traded, tickSize: usualTick, pointValue: traded === 'MNQ' ? 2 : 20 };
  const { name, tickSize, tickValue } = traded;
  // The value of a full point: a tick of 0.25 worth 5 gives 20.
  const terms = { instrument: name, tickSize: tickSize || usualTick, pointValue: tickValue / tickSize };
  // The negated test also refuses NaN, which fails every comparison; Infinity is above 0 and needs
  // its own check.
  if (!(terms.tickSize > 0 && terms.pointValue > 0 && Number.isFinite(terms.pointValue)))
    throw new Error('Le contrat ne fournit pas ses spécifications de prix.');
  return terms;
}
