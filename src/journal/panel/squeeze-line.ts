import { type SqueezeRiskReading, squeezeRisk } from '../../market-time/indicators/squeeze-risk';
import { squeezeRiskArgument } from '../arguments/unit-choices';
import type { JournalPass } from '../pass/record';
import type { ChartChoice } from '../types';

/**
 * How often a market as calm as this one moved far soon after, within the minutes of the indicators' unit. Counted anew
 * when a minute closes or the trader asks for another move.
 */
export function createSqueezeLine(
  horizon: () => number | undefined,
): (pass: JournalPass) => ChartChoice | undefined {
  let asked: readonly unknown[] = [];
  let risk: SqueezeRiskReading | undefined;
  return ({ market }) => {
    const { squeeze, squeezeThreshold } = market.choices;
    const { closed = [], revision } = market.sources.minutes ?? {};
    if (!squeeze || !closed.length) return undefined;
    const question = [closed, closed.length, closed.at(-1), revision, horizon(), squeezeThreshold];
    if (question.some((part, index) => part !== asked[index])) {
      asked = question;
      risk = squeezeRisk(closed, horizon() ?? Number.NaN, squeezeThreshold);
    }
    return squeezeRiskArgument(risk, market.live);
  };
}
