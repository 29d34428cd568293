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

/** The official releases of the Bureau of Labor Statistics in a month (YYYY-MM); 2025 and 2026 are known. */
export async function archivedBls(month: string): Promise<CalendarRow[]> {
  if (month < '2025-01' || month > '2026-12') return [];
  const { default: archive } = await import('./bls-calendar-archive.json');
  const releases = (archive as unknown as Record<string, [seconds: number, title: string][]>)[month] ?? [];
  return releases.map(([seconds, title]) => ({
    date: new Date(seconds * 1000).toISOString(),
    country: 'USD',
    title,
    source: 'BLS',
    impact: impactOf(title),
  }));
}
