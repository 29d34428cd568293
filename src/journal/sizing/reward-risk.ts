import { frameDuration } from '../unit-window';

/** The rewards for one of risk that a trader can ask for. */
const rewardRiskChoices: readonly number[] = [1, 1.5, 2, 3];

const usualRewardRisk = 1.5;

/** The asked reward for one of risk, from a number or the text of a select. */
export function minimumRewardRisk(value: unknown): number {
  const asked = Number(value);
  return rewardRiskChoices.includes(asked) ? asked : usualRewardRisk;
}

/** Whether the target of a trade lies far enough for its risk. Which side stop and target are on isn't looked at. */
export function meetsRewardRisk(
  { entry, stop, target }: { entry: number; stop: number; target: number },
  minimum: unknown,
): boolean {
  const risk = Math.abs(entry - stop);
  return risk > 0 && Math.abs(target - entry) / risk + 1e-8 >= minimumRewardRisk(minimum);
}

/** How many minutes a chart unit looks ahead; nothing for one that its key does not measure. */
export function riskHorizonForUnit(key: string): number | undefined {
  const duration = frameDuration(key);
  return duration === undefined ? undefined : duration / 60_000;
}
