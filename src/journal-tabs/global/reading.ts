/*
 * Collects the inputs of one horizon and hands them to the blend. The technical, fundamental and
 * macro readers get the same time from the context, so the blocks describe one moment. In replay
 * the economy is empty and the two current readings are skipped, which leaves the technical block
 * alone.
 */
import { macroEconomy } from '../../calendar-macro/model/macro-economy';
import type { MacroSources } from '../macro/sources';
import type { TabContext } from '../strip/context';
import { type CoveredScore, combineGlobalAnalysis, type GlobalAnalysis, type GlobalInput } from './blend';
import { flipWeightsOf, type GlobalProfile } from './profiles';
import type { GlobalTechnicalReading } from './technical';

/** The fundamental flip under other weights than the trader's. */
export type GlobalFlip = (request: {
  horizon: GlobalProfile['macro'];
  weights: ReturnType<typeof flipWeightsOf>;
  now: number;
}) => CoveredScore;

/** The analyses that are blended. */
export interface GlobalReaders {
  sources: MacroSources;
  countries(): readonly string[];
  technical(profile: GlobalProfile, now: number): GlobalTechnicalReading | undefined;
  /**
   * Without it the fundamental block is reported as absent and its weight stays unused.
   */
  flip?: GlobalFlip;
}

/** A blend with what it was made of. */
export interface GlobalReading {
  /**
   * Widened to the full technical reading, so that the view and the audio can also show its units.
   */
  input: GlobalInput & { technical?: GlobalTechnicalReading };
  analysis: GlobalAnalysis;
}

/** Asks the three analyses for one horizon and blends them. */
export function readGlobal(
  readers: GlobalReaders,
  profile: GlobalProfile,
  context: TabContext,
): GlobalReading {
  const { sources } = readers;
  const { now, replay } = context;
  const horizon = profile.macro;
  const countries = readers.countries();
  // This list serves both the macro reading and the search for coming publications, so a replay
  // announces none.
  const economy = replay ? [] : [...sources.calendar.getEvents(), ...sources.fx.read()];
  // Spreading false adds nothing, so in replay the fundamental and macro fields are missing
  // altogether.
  const input = {
    ...context,
    profile,
    countries,
    economy,
    technical: readers.technical(profile, now),
    ...(!replay && {
      fundamental: readers.flip?.({ horizon, weights: flipWeightsOf(profile), now }),
      macro: macroEconomy({ economy, series: sources.series(), countries, horizon, now, replay }),
    }),
  };
  // The input goes back with the result, so that what is displayed is what was blended.
  return { input, analysis: combineGlobalAnalysis(input) };
}
