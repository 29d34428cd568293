/** A span of time over which the view compares prices; numbers are minutes. */
export type PeriodKey = 'regular' | '1' | '5' | '15' | '30' | '60' | 'day' | 'week';

/** The periods of the table, the sorts and the rankings, with their names. */
export const periods = [
  ['5', '5 min'],
  ['15', '15 min'],
  ['30', '30 min'],
  ['60', '60 min'],
  ['day', 'Séance'],
  ['week', '1 sem.'],
] as const satisfies readonly (readonly [PeriodKey, string])[];

/** The minutes of a period that moves on with the clock; undefined for a day or a week. */
export function rollingMinutes(period: string): number | undefined {
  const minutes = Number(period);
  return minutes > 0 ? minutes : undefined;
}
