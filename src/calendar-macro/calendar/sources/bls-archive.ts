import { officialSchedule } from '../official-schedule';
import type { CalendarRow, Impact } from '../types';

const highImpact = ['Consumer Price Index', 'Producer Price Index', 'Employment Situation'];
const mediumImpact = [
  'Job Openings and Labor Turnover Survey',
  'Productivity and Costs',
  'Employment Cost Index',
];

function impactOf(title: string): Impact {
  if (highImpact.includes(title)) return 'High';
  return mediumImpact.some(name => title.includes(name)) ? 'Medium' : 'Low';
}

const productivity = 'Productivity and Costs';
/** A quarter's figures come out twice, the second time revised. */
const revisions = new Map(
  officialSchedule
    .filter(([, title]) => title === productivity)
    .map(([time], place) => [time, `${productivity} ${place % 2 ? '(R)' : '(P)'}`]),
);

/** The official releases of the Bureau of Labor Statistics in a month (YYYY-MM); 2025 and 2026 are known. */
export function archivedBls(month: string): CalendarRow[] {
  // At 08:30 and 10:00 in New York the UTC date is the same.
  return officialSchedule
    .filter(([time, , agency]) => agency === 'BLS' && time.startsWith(month))
    .map(([time, title]) => ({
      date: new Date(time).toISOString(),
      country: 'USD',
      title: (title === productivity && revisions.get(time)) || title,
      source: 'BLS',
      impact: impactOf(title),
    }));
}
