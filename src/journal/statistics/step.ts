/*
 * Works out, in each pass, what past bars say of the unit behind the bias: its study, streak,
 * trend, projection and signal. `createStudyStep` makes two readers once and returns the function
 * that passes go through. A study answers at once and may still be pending; `refresh` then asks
 * for another pass, which finds it complete. Closed and forming candles are parted early, since
 * the exhaustion read from the closed ones shapes the presentation and helps decide whether
 * `compare` has anything to do.
 */
import { candleStreak } from '../../market-time/indicators/candle-metrics';
import type { Bar } from '../../market-time/types';
import { vwapForVoice } from '../arguments/vwap-choices';
import type { JournalPass, PassMarket } from '../pass/record';
import { journalBiasPresentation, streakExhaustion } from '../readings/streak';
import type { JournalRow, JournalSource } from '../types';
import { frameDuration } from '../unit-window';
import { studyUnit } from '../units';
import { statisticalSignal } from './chart-signal';
import { continuationResults } from './continuation/continuation';
import { archiveReading, forecastForVoice } from './forecast-cue';
import { commentaryScoresForHistory } from './history-scores';
import { createPresentBias, reversalText } from './reversal-potential';
import { createSourceStudies } from './source-studies';
import { createBiasStatistics } from './study-reader';
import { formingCandleForVoice, trendCue } from './trend-cue';
import type { ForecastCue, PassStudy } from './types';

/** Candles in which a run of one colour is looked for. */
const streakCandles = 500;
const noExtremes = { oscillator: null };

/** The bars of a unit as the chart has them; a sliding unit is the journal's own. */
function sourceOf({ sources }: PassMarket, key: string): JournalSource | undefined {
  // A unit that the chart doesn't know falls back to the journal's own source.
  return (key.startsWith('last-') ? undefined : sources.chart(key)) ?? sources.of(key);
}

/** The candles of a unit, with the one that still forms apart. A history refresh may already hold that one. */
function candlesOf(source: JournalSource | undefined, now: number): { closed: Bar[]; forming?: Bar } {
  const { closed = [], current, inProgress } = source ?? {};
  // `slice` makes a list of its own, so the `pop` below never shortens the source's bars.
  const before = closed.slice(-streakCandles);
  if (!current || current.time > now) return { closed: before };
  // With closed bars from 10:00, 10:15 and 10:30 and a current one from 10:30, the last closed one
  // goes, or the streak would count it twice.
  while (before.length && before[before.length - 1].time >= current.time) before.pop();
  // Only an explicit `false` closes the current bar; when the source doesn't say, it counts as
  // forming.
  return inProgress === false ? { closed: [...before, current] } : { closed: before, forming: current };
}

/** Makes the step that studies the unit behind the bias. `refresh` asks for a pass when a study is complete. */
export function createStudyStep(refresh: () => void): (pass: JournalPass) => PassStudy {
  // Shared by all passes: a reader made anew in each would have forgotten its studies and would
  // start them over.
  const readStudy = createSourceStudies(createBiasStatistics(commentaryScoresForHistory, refresh));
  const readPresent = createPresentBias();

  /** The projection of another unit, as the one of the studied unit is made. */
  function forecastFor({ market }: JournalPass, { key, label }: JournalRow): ForecastCue | undefined {
    const source = sourceOf(market, key);
    // Checked before `readStudy`, so that no study starts for a unit that can't have a projection.
    if (!market.live || !source || !frameDuration(key)) return undefined;
    const { study } = readStudy(key, source, market.settings);
    return forecastForVoice(
      study,
      label,
      market.quote?.price,
      market.tickSize,
      archiveReading(market, study),
    );
  }

  /** The reversal potential and the signal, both from what followed bars like the last one. */
  function compare(
    { market, bias, context }: JournalPass,
    { study, history, extreme }: Pick<PassStudy, 'study' | 'history' | 'extreme'>,
  ): Pick<PassStudy, 'reversal' | 'signal'> {
    const { now, live, settings, choices, quote, tickSize } = market;
    const { direction, strength } = bias.plan;
    const tired = strength === 'weak' || extreme;
    // The text needs a weak plan or an overrun streak, and a context without odds. The signal is
    // looked for on the setting and live prices alone.
    const isShown = tired && !context.odds;
    const isSignalled = choices.chartSignals && live;
    // An empty object adds no keys where the pass spreads it.
    if (!direction || !(isShown || isSignalled)) return {};
    const compared = readPresent(study, history, settings, now);
    if (!compared) return {};
    const moment = { direction, tired, history, price: quote?.price ?? Number.NaN, now };
    return {
      reversal: isShown ? reversalText(direction, compared) : undefined,
      signal: isSignalled ? statisticalSignal(compared, { ...moment, tickSize: tickSize ?? 0 }) : undefined,
    };
  }

  return pass => {
    const { market, units, bias } = pass;
    const { now, live, settings, tickSize, sources } = market;
    const price = market.quote?.price;
    const key = studyUnit(bias);
    const source = sourceOf(market, key);
    const row = units.chartRow(key);
    const { study, history } = readStudy(key, source, settings);
    const { closed, forming } = candlesOf(source, now);
    const exhaustion = streakExhaustion(closed, price, row.extremes ?? noExtremes, row.range);
    const extreme = exhaustion.extreme === true;
    const bar = closed[closed.length - 1];
    const { currentExtreme, label, tone } = journalBiasPresentation(bias.plan, exhaustion, {
      live,
      source,
      bar,
      key,
      now,
    });

    const results = continuationResults(study);
    const forecast = live
      ? forecastForVoice(study, row.label, price, tickSize, archiveReading(market, study))
      : undefined;
    // Needed before the trend cue is made: with paths, the cue leaves out its sentence on
    // continuation.
    const hasPaths = forecast?.visual.forecast.paths !== undefined;
    const volumeLevels = sources.volumeLevels(key);
    const vwap = volumeLevels.find(({ name }) => name.startsWith('VWAP'));
    return {
      key,
      study,
      row,
      history,
      results,
      streak: candleStreak(closed, forming) ?? undefined,
      formingSide: forming && Math.sign(forming.c - forming.o),
      exhaustion,
      extreme,
      currentExtreme,
      presentation: label !== undefined && tone !== undefined ? { label, tone } : undefined,
      forecast,
      // Holds on to this pass, so a later call still answers from its market.
      forecastFor: other => forecastFor(pass, other),
      trend: trendCue(study, row, results, hasPaths),
      formingCandle: source && formingCandleForVoice(row, source, history, price),
      volumeLevels,
      vwapCue: vwapForVoice(row, vwap, price),
      ...compare(pass, { study, history, extreme }),
    };
  };
}
