import type { JournalPass } from '../../pass/record';
import type { ForecastCue } from '../types';
import { currentPotProjection } from './projection';

/** The projection of a pass: that of the unit which the trade call follows, where there is one. */
export const passForecast = ({ study, trade }: JournalPass): ForecastCue | undefined =>
  trade ? trade.forecast : study?.forecast;

/**
 * The last projection with paths of the trader's horizon. It stays until its time is over, so that the chart doesn't
 * flicker while the history of a new bar is counted.
 */
export interface RetainedProjection {
  follow(pass: JournalPass): void;
  read(horizon: string, now: number): ForecastCue | undefined;
  forget(): void;
}

/** Keeps the projection of a horizon from pass to pass. */
export function retainProjection(): RetainedProjection {
  let kept: { horizon: string; cue: ForecastCue } | undefined;
  const read = (horizon: string, now: number) =>
    kept?.horizon === horizon && currentPotProjection(kept.cue.visual.forecast, now) ? kept.cue : undefined;
  return {
    read,
    forget() {
      kept = undefined;
    },
    follow(pass) {
      const { now, choices } = pass.market;
      const { horizon } = choices;
      const cue = passForecast(pass);
      const isDrawable = currentPotProjection(cue?.visual.forecast, now)?.paths !== undefined;
      const before = read(horizon, now);
      kept = isDrawable ? { horizon, cue: cue! } : before && { horizon, cue: before };
    },
  };
}
