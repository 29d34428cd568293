/*
 * Loads the US series from Alpha Vantage and brings them into the common record form. The provider
 * object holds the request, the record builder and the texts, and createSeriesSource makes the
 * source from it. An answer passes through parseAlphaMacro, which throws when it has no list of
 * data or fewer than two usable periods.
 */
import type { StorageArea } from '../../shell/host';
import { ServiceError } from '../../shell/net/service-error';
import { fieldsOf } from '../../shell/values/records';
import { type AlphaVantageOptions, alphaVantageJson } from '../alpha-vantage-client';
import { completePeriods, type MacroSeriesRecord, type SeriesDefinition } from './definitions';
import { createSeriesSource, type MacroSeriesSource, type SeriesProvider } from './series-source';

/**
 * The label is left out, while key, function and interval stay because definitionOf recognises a
 * record by them.
 */
const record: SeriesProvider['record'] = ({ label: _, ...definition }, observations, fetchedAt) => ({
  country: 'US',
  ...definition,
  source: 'Alpha Vantage',
  fetchedAt,
  observations,
});

/** The record of one answer. The service's placeholder for a missing value is no number, and so left out. */
export function parseAlphaMacro(
  payload: unknown,
  definition: SeriesDefinition,
  fetchedAt: number,
): MacroSeriesRecord {
  const { data } = fieldsOf(payload);
  const invalid = (reason: string) => new ServiceError('invalid', `${definition.label} : ${reason}.`);
  if (!Array.isArray(data)) throw invalid('série Alpha Vantage absente');
  // Only plain unsigned decimals become numbers: "300.5" turns into 300.5, while "." stays text
  // and is dropped by completePeriods.
  const rows = data.map(fieldsOf).map(({ date, value }) => ({
    date,
    value: typeof value === 'string' && /^\d+(\.\d+)?$/.test(value.trim()) ? Number(value) : value,
  }));
  const observations = completePeriods(rows, definition, fetchedAt);
  if (observations.length < 2) throw invalid('moins de deux observations valides');
  return record(definition, observations, fetchedAt);
}

/** The US series from Alpha Vantage, with the trader's key. */
export function createAlphaMacroSource(
  storage: StorageArea,
  credential: AlphaVantageOptions['credential'],
): MacroSeriesSource {
  const provider: SeriesProvider = {
    service: 'alphaVantage',
    storageKey: 'alphaMacroSeriesV1',
    record,
    async fetch(definition, signal) {
      // The jobs query names no interval. The record still carries the monthly one from its
      // definition, without which definitionOf would not find it.
      const interval = definition.key === 'jobs' ? undefined : definition.interval;
      const query = { function: definition.function, interval };
      const payload = await alphaVantageJson(query, { credential, signal, timeout: 20_000 });
      // The clock is read after the answer has come, and this time also decides which periods
      // count as ended.
      return parseAlphaMacro(payload, definition, Date.now());
    },
    texts: {
      refused: 'Accès Alpha Vantage refusé.',
      loading: label => `Alpha Vantage · États-Unis · ${label}…`,
      summary: 'Alpha Vantage · États-Unis uniquement',
      caveat: 'Dates de période, sans consensus ni heure de publication.',
      unknownFailure: 'Source indisponible',
    },
  };
  return createSeriesSource(provider, storage);
}
