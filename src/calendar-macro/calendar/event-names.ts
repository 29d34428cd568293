import type { CalendarEvent, CalendarRow, Impact } from './types';

/** The impacts that a source can give, with their labels. */
export const impactLabels: Record<Impact, string> = {
  High: 'Impact élevé',
  Medium: 'Impact moyen',
  Low: 'Impact faible',
  'Non-Economic': 'Non économique',
  Unknown: 'Non classé',
};

/** The announcement types: code and label. */
export const typeOptions: readonly [code: string, label: string][] = [
  ['1', 'Croissance'],
  ['2', 'Inflation'],
  ['3', 'Emploi'],
  ['4', 'Banques centrales'],
  ['5', 'Obligations'],
  ['7', 'Immobilier'],
  ['8', 'Enquêtes auprès des consommateurs'],
  ['9', 'Enquêtes auprès des entreprises'],
  ['10', 'Discours'],
  ['11', 'Divers'],
];

const typeCodes = new Set(typeOptions.map(([code]) => code));
const otherType = '11';

/** The first rule that fits a title gives its type. */
const typeRules: [code: string, title: RegExp][] = [
  ['10', /\b(speaks?|speech|testifies|testimony|discours|panel discussion)\b/i],
  ['5', /\bauction\b|treasury refunding|bond yields?/i],
  [
    '4',
    /interest rate|cash rate|bank rate|refinancing rate|funds rate|monetary policy|fomc|central bank|fed balance sheet|rate decision|\b(rba|rbc|rbnz|boc|boe|boj|ecb|snb)\s+(statement|minutes|report|press conference)/i,
  ],
  [
    '3',
    /employment|jobless|job openings|job cut|payroll|hourly earnings|labor cost|labour force|employment cost|wage/i,
  ],
  [
    '2',
    /\b(cpi|ppi|hicp|rpi|pce)\b(?!.*personal spending)|inflation|consumer prices|producer prices|import prices|price index|deflator/i,
  ],
  [
    '7',
    /housing|house price|home sales|home loan|building permits|building approvals|mortgage|construction|\bhpi\b/i,
  ],
  [
    '8',
    /consumer confidence|consumer sentiment|consumer climate|household confidence|consumer morale|economy watchers/i,
  ],
  [
    '9',
    /\b(pmi|ifo|zew|ism|tankan|nfib)\b|manufacturing index|business confidence|business sentiment|business outlook|services index|business survey|manufacturing survey/i,
  ],
  [
    '1',
    /\bgdp\b|retail sales|production|trade balance|current account|exports|imports|personal spending|consumer spending|household spending|factory orders|durable goods|inventories|capacity utilization|leading index|productivity/i,
  ],
];

/** The type code of a publication: the one that its source gives, else the one that its title suggests. */
export function eventCategory(row: Partial<CalendarRow>): string {
  const given = String(row.category ?? row.event_type ?? row.eventType);
  if (typeCodes.has(given)) return given;
  return typeRules.find(([, title]) => title.test(row.title ?? ''))?.[0] ?? otherType;
}

/** Whether a title announces a speech. */
export function isSpeech(title: string): boolean {
  return /\b(speaks?|speech|testifies|testimony|discours)\b/i.test(title);
}

/** A title as it is compared: composed, on one line, in lower case. */
export function announcementName(title: string): string {
  return title.normalize('NFKC').trim().replace(/\s+/g, ' ').toLowerCase();
}

/** A text that two providers share exactly when they tell of the same publication. */
export function publicationIdentity({
  title,
  currency,
  time,
}: Partial<Pick<CalendarEvent, 'title' | 'currency' | 'time'>>): string {
  const name = announcementName(title ?? '')
    .replace(/['’‘]/g, '')
    .replace(/[-_/]/g, ' ')
    .replace(/\s+/g, ' ')
    .replace(/non\s*farm?\s+(employment change|payrolls?( change)?)/g, 'nonfarm payrolls change')
    .replace(/^(advance|prelim|preliminary|final) (?=gdp\b)/, '');
  const sameClaims = currency === 'USD' && name === 'unemployment claims';
  return JSON.stringify([time ?? null, currency ?? null, sameClaims ? 'initial jobless claims' : name]);
}
