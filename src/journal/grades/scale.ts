import { missing } from '../../shell/formats';

/** The grades of a setup, the best first. */
export const journalSetupGrades: readonly string[] = ['A+', 'A', 'A-', 'B+', 'B', 'B-', 'C+', 'C', 'C-'];

/** Stands in place of a grade that isn't known. */
export const ungraded = missing;

/** Whether a grade warns of the trade. */
export const highRiskSetupGrade = (grade: string): boolean => grade === 'C' || grade === 'C-';

/** A grade as it is written: with a true minus sign, and a dash for anything that is no grade. */
export function shownSetupGrade(grade: string | undefined): string {
  return grade !== undefined && journalSetupGrades.includes(grade) ? grade.replace('-', '\u2212') : ungraded;
}
