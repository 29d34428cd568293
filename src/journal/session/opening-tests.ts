/*
 * Turns the tests of opening prices into texts, chart cues and speech, and lets them lower the
 * strength of a plan's bias. The choices are attached to a copy of the plan whatever the outcome
 * of the vote. The vote itself is taken from the raw directions of the tests.
 */
import type { OpeningTest } from '../../market-time/levels/session-levels';
import { number, tradeDayClock } from '../../shell/formats';
import { biasLabel } from '../adjustments/bias-label';
import { visualCue } from '../analysis/visual-cues';
import { spokenPrice } from '../formats';
import type { BiasStrength, JournalPlan } from '../types';
import type { OpeningTestChoice } from './types';

/**
 * Indexed by the sign of the direction plus one, so the order must stay down, neutral, up.
 */
const sides = [
  { color: '#ff9eab', candleAlignment: 'bear' },
  { color: '#9be4ff', candleAlignment: undefined },
  { color: '#79e4ba', candleAlignment: 'bull' },
] as const;

function testChoice({
  label,
  price,
  time,
  opening,
  direction,
  result,
  test,
}: OpeningTest): OpeningTestChoice {
  const text = `${label} ${number(price)} · ${result}`;
  const { color, candleAlignment } = sides[Math.sign(direction) + 1];
  // The leading space belongs here, since this sentence is appended directly to the speech and is
  // empty without a candle.
  const candle = test ? ` Bougie du ${tradeDayClock(test.time)}, heure de New York.` : '';
  return {
    key: `open-test:${time}`,
    text,
    visual: visualCue({ key: '1m', label: 'Ouvertures de séance' }, text, {
      lines: [{ label, time, price, color }],
      candle: test,
      candleAlignment,
    }),
    direction,
    kind: 'opening-test',
    opening,
    test,
    audioSection: 'session',
    speech: `Test de l’${label} à ${spokenPrice(price)}. ${result}.${candle}`,
  };
}

/** The tests of the opening prices as arguments. */
export function openingTestChoices(tests: readonly OpeningTest[]): readonly OpeningTestChoice[] {
  return tests.map(testChoice);
}

/**
 * The lowest strength has no entry, so a weak bias stays as it is.
 */
const weaker: Partial<Record<BiasStrength, BiasStrength>> = { strong: 'normal', normal: 'weak' };

/**
 * Weakens a bias by one step when the opening prices speak against it. Where the session windows already count, they
 * have said so.
 */
export function applyOpeningTests(plan: JournalPlan, tests: readonly OpeningTest[]): JournalPlan {
  if (!tests.length) return plan;
  const read: JournalPlan = { ...plan, openingTests: openingTestChoices(tests) };
  const { direction = 0, sessionBias, recap } = plan;
  // Directions of -1, -1 and 1 add up to -1, which weakens a rising bias. A tie gives 0 and
  // changes nothing.
  const vote = Math.sign(tests.reduce((sum, test) => sum + test.direction, 0));
  const strength = plan.strength && weaker[plan.strength];
  if (sessionBias?.active || !vote || vote !== -direction || !strength) return read;
  // Label and tone are rebuilt from the new strength so that they agree with it. The direction
  // can't be 0 here, as a vote other than 0 has just matched its opposite.
  return {
    ...read,
    strength,
    label: biasLabel({ direction, strength }, recap !== undefined),
    tone: `${direction > 0 ? 'bull' : 'bear'}-${strength}`,
  };
}
