import { journalPercent } from '../formats';
import type { ChartChoice } from '../types';
import { spokenFrame } from '../units';
import type { RecapUnit } from './types';

/** An argument of a unit that speaks for a side of the general horizon. */
interface SideArgument extends ChartChoice {
  frame: string;
  score: number;
}

/** The units of the general horizon that lean one way, with what speaks for that side. */
export interface BiasGroup {
  direction: number;
  name: string;
  title: string;
  tone: string;
  units: readonly RecapUnit[];
  weight: number;
  /** The best argument and another one that adds to it. */
  evidence: readonly ChartChoice[];
}

const sides = [
  { direction: 1, name: 'Haussier', title: 'Biais général haussier', tone: 'bull-normal' },
  { direction: -1, name: 'Baissier', title: 'Biais général baissier', tone: 'bear-normal' },
  { direction: 0, name: 'Neutre', title: 'Range dominant', tone: 'neutral' },
] as const;

const priorities: Partial<Record<string, number>> = { range: 4, structure: 3, averages: 2, regression: 1 };

/** The arguments for a side, the best first. A unit may argue against its own bias. */
function argumentsFor(direction: number, available: readonly RecapUnit[]): readonly SideArgument[] {
  return available
    .flatMap(unit =>
      unit.evidence
        .filter(item => item.direction === direction)
        .map(item => ({
          ...item,
          key: `argument:${unit.key}:${item.key}`,
          kind: item.key,
          frame: unit.key,
          score: unit.weight + (unit.direction === direction ? 4 : 0) + (priorities[item.key] ?? 0),
          text: `${unit.label} · ${item.text}`,
          speech: `${spokenFrame(unit.label)}, ${(item.speech ?? item.text ?? '').toLowerCase()}`,
        })),
    )
    .sort((a, b) => b.score - a.score);
}

/** The best argument with the next one of another kind on another unit, else of another kind or another unit. */
function bestPair([first, ...others]: readonly SideArgument[]): readonly SideArgument[] {
  if (!first) return [];
  const isOther = ({ kind }: SideArgument) => kind !== first.kind;
  const isElsewhere = ({ frame }: SideArgument) => frame !== first.frame;
  const second =
    others.find(item => isOther(item) && isElsewhere(item)) ??
    others.find(isOther) ??
    others.find(isElsewhere);
  return second ? [first, second] : [first];
}

/** The three sides of the general horizon: bullish, bearish, neutral. */
export function biasGroups(available: readonly RecapUnit[]): readonly BiasGroup[] {
  return sides.map(side => {
    const units = available
      .filter(({ direction }) => direction === side.direction)
      .sort((a, b) => b.weight - a.weight);
    return {
      ...side,
      units,
      weight: units.reduce((sum, { weight }) => sum + weight, 0),
      evidence: bestPair(argumentsFor(side.direction, available)),
    };
  });
}

/** The weight of each side with its units, then its arguments. */
export function groupArguments(groups: readonly BiasGroup[], total: number): readonly ChartChoice[] {
  return groups
    .filter(({ weight, evidence }) => weight || evidence.length)
    .flatMap(({ direction, units, weight, evidence }) => {
      const names = units.map(({ label }) => label).join(', ');
      const share = `${journalPercent(weight / total)} du poids`;
      const text = names ? `${share} · ${names}` : share;
      return [{ key: `weight:${direction}`, text, direction, summary: true }, ...evidence];
    });
}
