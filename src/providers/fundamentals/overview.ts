/*
 * Turns a raw company overview into a record, or throws an error whose kind and French text tell
 * why it can't. The parser works through the shared metric list, so a metric added there is read
 * here without further change. The merge then decides what survives when a new record meets the
 * stored one, treating the figures and the sector separately.
 */
import { calendarDate } from '../../market-time/time/wall-time';
import { ServiceError } from '../../shell/net/service-error';
import { fundamentalNumber } from '../fundamental-number';
import { fundamentalMetrics } from './metrics';
import type { Classification, FundamentalsRecord } from './record';

// The quota comes first: its messages also praise the premium plans.
const refusals: [words: RegExp, kind: 'quota' | 'rights' | 'invalid', message: string][] = [
  [
    /rate|limit|quota|frequency|requests per/i,
    'quota',
    'Quota Alpha Vantage atteint. Chargement suspendu ; les données mémorisées restent affichées.',
  ],
  [
    /api.?key|authentication|authorization/i,
    'rights',
    'Clé Alpha Vantage refusée. Vérifie la clé et les droits du compte.',
  ],
  [
    /premium|subscription|subscribe|entitlement/i,
    'rights',
    'Fondamentaux : accès refusé selon les droits Alpha Vantage de ce compte. Tu peux aussi importer un CSV/JSON.',
  ],
  [/^/, 'invalid', 'Données fondamentales absentes ou symbole différent. Vérifie la clé et ses droits.'],
];

function refusal({ Information, Note, 'Error Message': error }: Record<string, unknown>): ServiceError {
  const message = String(Information || Note || error || '');
  // The last pattern matches any text, even an empty one, so a rule is always found.
  const [, kind, text] = refusals.find(([words]) => words.test(message))!;
  return new ServiceError(kind, text);
}

/** A name of a sector or an industry; undefined where the source gives none. */
function className(value: unknown): string | undefined {
  const text = typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : '';
  // The optional group lets an empty text count as no name too.
  return /^(?:none|null|n\/a|unknown)?$/i.test(text) ? undefined : text.slice(0, 160);
}

/** Reads the overview of a company as Alpha Vantage writes it; other sources bring theirs into this form. */
export function parseCompanyOverview(
  payload: unknown,
  symbol: string,
  now = Date.now(),
  source = 'Alpha Vantage',
): FundamentalsRecord {
  const overview = (typeof payload === 'object' && payload ? payload : {}) as Record<string, unknown>;
  // An array is also an object to typeof, hence its own check. Error answers carry no matching
  // Symbol, so they end here and their message picks the refusal.
  if (Array.isArray(payload) || overview.Symbol !== symbol) throw refusal(overview);

  const values: Record<string, number> = {};
  for (const { key, fields } of fundamentalMetrics) {
    // Only undefined moves on to the next field name, so a 0 in the first one is kept. With
    // PERatio 'None' and TrailingPE 30, pe becomes 30.
    const value = fields.map(field => fundamentalNumber(overview[field])).find(found => found !== undefined);
    if (value !== undefined) values[key] = value;
  }
  const sector = className(overview.Sector);
  // A sector without any number is still worth a record; the merge puts it beside the older
  // figures.
  if (!Object.keys(values).length && !sector)
    throw new ServiceError(
      'invalid',
      'Aucun ratio numérique exploitable pour ce titre. Les données précédentes sont conservées.',
    );
  const label = source.slice(0, 80);
  const { LatestQuarter, Currency } = overview;
  // A missing quarter becomes the text 'undefined', which fails the prefix test below.
  const quarter = String(LatestQuarter);
  return {
    schema: 1,
    symbol,
    source: label,
    fetchedAt: now,
    currency: /^[A-Z]{3}$/.test(String(Currency)) ? String(Currency) : undefined,
    latestQuarter: quarter.startsWith('20') && calendarDate(quarter) !== undefined ? quarter : undefined,
    values,
    ...(sector && {
      sector,
      industry: className(overview.Industry),
      sectorSource: label,
      sectorFetchedAt: now,
    }),
  };
}

/**
 * All four fields are copied even when undefined, so in the merge they overwrite those of the base
 * and an industry never stays beside a sector from another reading.
 */
const classificationOf = ({ sector, industry, sectorSource, sectorFetchedAt }: Classification) => ({
  sector,
  industry,
  sectorSource,
  sectorFetchedAt,
});

/** The record to keep after a new reading: one without numbers or without a sector doesn't erase what is known. */
export function mergeCompanyOverview(
  previous: FundamentalsRecord | undefined,
  next: FundamentalsRecord,
): FundamentalsRecord {
  const hasValues = Object.values(next.values).some(Number.isFinite);
  // The base brings its own fetchedAt: old figures keep their old age, and a reading without
  // numbers doesn't make them look new.
  const base = hasValues ? next : (previous ?? next);
  // The new sector wins; the previous one serves only where the new reading has none.
  const classified = [next, previous].find(record => record?.sector);
  return classified ? { ...base, ...classificationOf(classified) } : base;
}
