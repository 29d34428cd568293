/*
 * Builds one flat list of timed releases from tables that map a title to its New York dates,
 * written as a single string. Each table stands for one time of day, and `releases` turns its
 * dates into UTC times with the title and the agency beside them. All of this runs once, when the
 * module is loaded, so a date that yields an invalid time throws during the import and not at a
 * later lookup. The releases of the first three tables are sorted together, while the decisions of
 * the Federal Reserve follow as a block of their own.
 */
import { inNewYork } from '../../market-time/time/clock';
import { dateValue } from './dates';

/** One official release: its UTC time (2025-01-03T15:00:00Z), the name that its agency gives it, and the agency. */
export type OfficialRelease = readonly [time: string, title: string, agency: string];

/** Dates by title: releases of the Bureau of Labor Statistics at 08:30 New York, from its public calendar. */
const morning: Record<string, string> = {
  'Consumer Price Index':
    '2025-01-15 2025-02-12 2025-03-12 2025-04-10 2025-05-13 2025-06-11 2025-07-15 2025-08-12 2025-09-11 2025-10-24 2025-12-18 2026-01-13 2026-02-13 2026-03-11 2026-04-10 2026-05-12 2026-06-10 2026-07-14 2026-08-12 2026-09-11 2026-10-14 2026-11-10 2026-12-10',
  'Real Earnings':
    '2025-01-15 2025-02-12 2025-03-12 2025-04-10 2025-05-13 2025-06-11 2025-07-15 2025-08-12 2025-09-11 2025-11-21 2025-12-18 2026-01-13 2026-02-13 2026-03-11 2026-04-10 2026-05-12 2026-06-10 2026-07-14 2026-08-12 2026-09-11 2026-10-14 2026-11-10 2026-12-10',
  'Producer Price Index':
    '2025-01-14 2025-02-13 2025-03-13 2025-04-11 2025-05-15 2025-06-12 2025-07-16 2025-08-14 2025-09-10 2025-11-25 2026-01-14 2026-01-30 2026-02-27 2026-03-18 2026-04-14 2026-05-13 2026-06-11 2026-07-15 2026-08-13 2026-09-10 2026-10-15 2026-11-13 2026-12-15',
  'Employment Situation':
    '2025-01-10 2025-02-07 2025-03-07 2025-04-04 2025-05-02 2025-06-06 2025-07-03 2025-08-01 2025-09-05 2025-11-20 2025-12-16 2026-01-09 2026-02-11 2026-03-06 2026-04-03 2026-05-08 2026-06-05 2026-07-02 2026-08-07 2026-09-04 2026-10-02 2026-11-06 2026-12-04',
  'U.S. Import and Export Price Indexes':
    '2025-01-16 2025-02-14 2025-03-18 2025-04-15 2025-05-16 2025-06-17 2025-07-17 2025-08-15 2025-09-16 2025-12-03 2026-01-15 2026-02-10 2026-03-05 2026-03-25 2026-04-15 2026-05-14 2026-06-16 2026-07-17 2026-08-18 2026-09-16 2026-10-16 2026-11-17 2026-12-17',
  'Productivity and Costs':
    '2025-02-06 2025-03-06 2025-05-08 2025-06-05 2025-08-07 2025-09-04 2026-01-08 2026-01-29 2026-03-05 2026-03-24 2026-05-07 2026-06-04 2026-08-06 2026-09-03 2026-11-05 2026-12-08',
  'Employment Cost Index':
    '2025-01-31 2025-04-30 2025-07-31 2025-12-10 2026-02-10 2026-04-30 2026-07-31 2026-10-30',
};

/** Releases of the same bureau at 10:00, but for a dozen minor ones of 2026 whose dates aren't known. The blanks after two titles are its own. */
const later: Record<string, string> = {
  'Metropolitan Area Employment and Unemployment (Monthly)':
    '2025-01-03 2025-02-05 2025-03-21 2025-04-09 2025-04-29 2025-05-28 2025-07-02 2025-07-30 2025-08-27 2025-10-01 2025-12-17 2026-01-16 2026-02-06 2026-07-29 2026-09-02 2026-09-30 2026-10-28 2026-12-02 2026-12-30',
  'Job Openings and Labor Turnover Survey':
    '2025-01-07 2025-02-04 2025-03-11 2025-04-01 2025-04-29 2025-06-03 2025-07-01 2025-07-29 2025-09-03 2025-09-30 2025-12-09 2026-01-07 2026-02-05 2026-03-13 2026-03-31 2026-05-05 2026-06-02 2026-06-30 2026-08-04 2026-09-01 2026-09-29 2026-11-03 2026-12-01',
  'State Job Openings and Labor Turnover':
    '2025-01-17 2025-02-19 2025-03-20 2025-04-16 2025-05-20 2025-06-18 2025-07-23 2025-08-13 2025-09-17 2025-12-02 2025-12-30 2026-01-27 2026-02-19 2026-07-22',
  'Usual Weekly Earnings of Wage and Salary Workers':
    '2025-01-22 2025-04-16 2025-07-22 2025-12-04 2026-01-28 2026-07-21 2026-10-21',
  'State Employment and Unemployment (Monthly)':
    '2025-01-28 2025-03-17 2025-03-28 2025-04-18 2025-05-21 2025-06-24 2025-07-18 2025-08-19 2025-09-19 2025-12-11 2026-01-07 2026-01-27 2026-04-08 2026-05-22 2026-06-23 2026-07-21 2026-08-21 2026-09-18 2026-10-20 2026-11-20 2026-12-18',
  'Union Membership (Annual)': '2025-01-28 2026-02-18',
  'Quarterly Data Series on Business Employment Dynamics':
    '2025-01-29 2025-05-07 2025-07-30 2025-12-17 2026-02-26 2026-04-29 2026-07-29 2026-10-28',
  'County Employment and Wages':
    '2025-02-19 2025-06-04 2025-09-09 2025-12-19 2026-03-10 2026-06-02 2026-08-28 2026-12-02',
  'Major Work Stoppages (Annual)': '2025-02-20 2026-02-20',
  'People with a Disability: Labor Force Characteristics': '2025-02-25 2026-03-03',
  'County Employment and Wages Full Data Update': '2025-03-05',
  'State Unemployment (Annual)': '2025-03-05',
  'Employer Costs for Employee Compensation':
    '2025-03-14 2025-06-13 2025-09-12 2026-02-24 2026-03-20 2026-06-12 2026-09-09 2026-12-16',
  'Employment Situation of Veterans': '2025-03-20 2026-04-28',
  'Total Factor Productivity': '2025-03-21 2026-03-19',
  'Occupational Employment and Wages': '2025-04-02 2026-05-15',
  'College Enrollment and Work Activity of High School Graduates': '2025-04-22',
  'Employment Characteristics of Families': '2025-04-23 2026-04-23',
  'Productivity and Costs by Industry: Manufacturing and Mining Industries': '2025-04-24 2026-06-24',
  'Labor Force Characteristics of Foreign-born Workers': '2025-05-20 2026-05-19',
  'Productivity and Costs by Industry: Wholesale Trade and Retail Trade': '2025-05-29',
  'Productivity by State': '2025-05-29',
  'American Time Use Survey': '2025-06-26 2026-06-25',
  'Productivity and Costs by Industry: Selected Service-Providing Industries': '2025-06-26',
  'Summer Youth Labor Force': '2025-08-21 2026-08-20',
  'Number of Jobs, Labor Market Experience, Marital Status, and Health for those Born 1957-1964':
    '2025-08-26',
  'Employment Projections and Occupational Outlook Handbook': '2025-08-28 2026-08-27',
  'Total Factor Productivity for Detailed Industries': '2025-08-28',
  'Current Employment Statistics Preliminary Benchmark (National)': '2025-09-09 2026-08-28',
  'Current Employment Statistics Preliminary Benchmark (State and Area)': '2025-09-09 2026-08-28',
  'Employee Benefits in the United States': '2025-09-25 2026-09-25',
  'Unpaid Eldercare in the United States ': '2025-09-25',
  'People with Health Conditions or Difficulties that Limit Work': '2025-09-30',
  'Consumer Expenditures': '2025-12-19 2026-10-29',
  'Total Factor Productivity for Major Industries': '2025-12-19',
  'Occupational Requirements in the United States  ': '2026-01-16',
  'Employer-Reported Workplace Injuries and Illnesses (Annual)': '2026-01-22 2026-11-18',
  'Work Experience of the Population (Annual)': '2026-01-22 2026-12-18',
  'Census of Fatal Occupational Injuries': '2026-02-19 2026-12-16',
  'Labor Market Experience, Education, Partner Status, and Health for those Born 1980-1984': '2026-05-05',
  'Access to and Use of Leave': '2026-08-26',
  'Worker Displacement': '2026-08-27',
  'Employee Tenure': '2026-09-24',
};

/**
 * Dates by title for the BEA, at 08:30 New York. These titles are French and go into the schedule
 * as they are, whereas the two tables above have English ones, so code that matches titles has to
 * expect both. Titles may share a day: on 2026-12-23 two of them get 13:30 UTC and remain two
 * separate releases.
 */
const economicAnalysis: Record<string, string> = {
  'PIB américain (deuxième estimation) et bénéfices des sociétés': '2026-11-25',
  'Revenus et dépenses des ménages (PCE)': '2026-11-25 2026-12-23',
  'Commerce international des États-Unis': '2026-12-08',
  'PIB américain (troisième estimation)': '2026-12-23',
};

/**
 * Days of the decisions, at 14:00 New York: 2025-01-29 becomes 19:00 UTC and 2025-03-19, in summer
 * time, 18:00 UTC. Nothing sorts this table afterwards, so the order written here is the order in
 * the schedule.
 */
const federalReserve: Record<string, string> = {
  'Décision de la Fed (FOMC)':
    '2025-01-29 2025-03-19 2025-05-07 2025-06-18 2025-07-30 2025-09-17 2025-10-29 2025-12-10 2026-01-28 2026-03-18 2026-04-29 2026-06-17 2026-07-29 2026-09-16 2026-10-28',
};

/**
 * `minute` counts from midnight in New York and holds for the whole table: 510 is 08:30, 600 is
 * 10:00 and 840 is 14:00. A release at another hour therefore needs a table of its own. The result
 * runs title by title and not by time, which is why the caller sorts it.
 */
function releases(dates: Record<string, string>, minute: number, agency: string): OfficialRelease[] {
  // The order of the titles matters for releases of the same moment, because the later sort is
  // stable: on 2025-01-15 the Consumer Price Index stays before Real Earnings, both at 13:30 UTC.
  // Days must be parted by exactly one blank, since `split` would give an empty day for a second
  // one.
  return Object.entries(dates).flatMap(([title, days]) =>
    days.split(' ').map(day => {
      // The conversion is made for each day because the distance to UTC changes with summer time:
      // 08:30 is 13:30 UTC on 2025-01-15 but 12:30 UTC on 2025-07-15. A fixed offset would be an
      // hour off for part of the year.
      const time = new Date(inNewYork(dateValue(day), minute)).toISOString();
      // Drops the milliseconds, so 2025-01-03T15:00:00.000Z becomes 2025-01-03T15:00:00Z. All
      // times then have the same length and zone, which lets the sort below compare them as plain
      // text.
      return [time.replace('.000', ''), title, agency] as const;
    }),
  );
}

/**
 * 510 minutes, shared by the morning table and the BEA, so a change here moves both. In the
 * schedule below, 2026-12-30T15:00:00Z is followed by 2025-01-29T19:00:00Z, the first decision of
 * the Federal Reserve: a search for the next release can't stop at the first time that lies ahead.
 */
const half = 8 * 60 + 30;

/** The official US releases of 2025 and 2026 by time, followed by the decisions of the Federal Reserve. */
export const officialSchedule: readonly OfficialRelease[] = [
  ...[
    ...releases(morning, half, 'BLS'),
    ...releases(later, 10 * 60, 'BLS'),
    ...releases(economicAnalysis, half, 'BEA'),
  ].sort(([a], [b]) => (a < b ? -1 : Number(a > b))),
  ...releases(federalReserve, 14 * 60, 'Federal Reserve'),
];
