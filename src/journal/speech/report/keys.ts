import type { JournalPass } from '../../pass/record';
import { readSection } from '../report-list';
import { topDownRows } from './subject';
import { technicalReportSections } from './technical-report';

const trendPrefix = 'report:trend:';

/** The keys of the report in the order of its sections; the grade of the setup has its own only without the trade call. */
export function reportKeys(pass: JournalPass, includesTrade: boolean): readonly string[] {
  const rows = readSection('tendances par unité', () => topDownRows(pass)) ?? [];
  const frames = rows.map(({ key }) => `${trendPrefix}${key}`);
  return [
    'trade-call',
    ...(includesTrade ? [] : ['setup-qualification']),
    'voiceSession',
    ...['opening-gap', 'globex', 'ny'].map(name => `report:session:${name}`),
    ...(frames.length ? frames : ['selected-trend']),
    ...technicalReportSections.map(section => `report:${section}`),
    ...['report:orderBlock', 'voiceSizing', 'report:news', 'recognition-conclusion', 'future-outlook'],
    ...['report:intermarket', 'conclusion', 'report:confluence', 'closing-trade'],
  ];
}
