/*
 * Loads the same four US series as CSV downloads from FRED. The definition's key selects the FRED
 * series, whose identifier goes into the address and later finds the value column in the answer.
 * Failures of the connection and of the HTTP status become a ServiceError before parsing starts,
 * and the parser throws its own for a file it can't use. The finished provider goes to
 * createSeriesSource, as for Alpha Vantage.
 */
import { dateText } from '../../market-time/time/clock';
import { endpoints } from '../../shell/endpoints';
import type { StorageArea } from '../../shell/host';
import { isTimeout } from '../../shell/net/failures';
import { request, type ServiceRequest } from '../../shell/net/request';
import { ServiceError } from '../../shell/net/service-error';
import { csvRows } from '../../shell/values/csv';
import { completePeriods, type MacroSeriesRecord, type SeriesDefinition } from './definitions';
import { createSeriesSource, type MacroSeriesSource, type SeriesProvider } from './series-source';

const labour = { publisher: 'U.S. Bureau of Labor Statistics', seasonalAdjustment: 'Seasonally Adjusted' };
const fredSeries = {
  growth: {
    seriesId: 'GDPC1',
    publisher: 'U.S. Bureau of Economic Analysis',
    unit: 'Billions of Chained 2017 Dollars',
    seasonalAdjustment: 'Seasonally Adjusted Annual Rate',
  },
  inflation: { seriesId: 'CPIAUCSL', unit: 'Index 1982-1984=100', ...labour },
  jobs: { seriesId: 'UNRATE', unit: 'Percent', ...labour },
  rates: {
    seriesId: 'FEDFUNDS',
    publisher: 'Board of Governors of the Federal Reserve System (US)',
    unit: 'Percent',
    seasonalAdjustment: 'Not Seasonally Adjusted',
  },
};

const kept = 'Les relevés précédents sont conservés.';
/**
 * Number('') is 0, a plausible rate, so a cell must look like a number before it is converted. An
 * empty cell or a lone "." fails here.
 */
const decimalNumber = /^[+-]?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?$/i;

/** The public download of the last five years of a series, which needs no key. */
export function publicMacroUrl({ key }: SeriesDefinition, asOf: number): string {
  // In any month of 2025 the range starts on 2020-01-01. It thus spans at least 60 months, the
  // number of observations that structuralEvidence reads at most.
  const cosd = `${new Date(asOf).getUTCFullYear() - 5}-01-01`;
  const query = new URLSearchParams({ id: fredSeries[key].seriesId, cosd, coed: dateText(asOf) });
  return `${endpoints.fred.url}/graph/fredgraph.csv?${query}`;
}

const record: SeriesProvider['record'] = (definition, observations, fetchedAt) => {
  const { label: _, ...names } = definition;
  // The publisher goes into the source text only; the identifier, unit and seasonal adjustment are
  // stored as fields.
  const { publisher, ...series } = fredSeries[definition.key];
  return {
    schema: 1,
    provider: 'fred',
    country: 'US',
    ...names,
    ...series,
    source: `FRED · ${publisher}`,
    sourceUrl: `${endpoints.fred.url}/series/${series.seriesId}`,
    downloadUrl: publicMacroUrl(definition, fetchedAt),
    fetchedAt,
    observations: observations.slice(-5000),
    timeBasis: 'observation',
    publicationTimeKnown: false,
    vintageStatus: 'latest-revised',
    limitations:
      'Dates de période, sans heure de publication ni consensus. Historique révisé ; exclu du replay et des surprises court terme.',
  };
};

/** The record of one download. */
export function parsePublicMacroCsv(
  text: string,
  definition: SeriesDefinition,
  fetchedAt: number,
): MacroSeriesRecord {
  const { label, key } = definition;
  // The size is checked before the text is split into rows, so an oversized answer costs no
  // parsing.
  if (text.length > 2_000_000) throw new ServiceError('invalid', 'Réponse publique FRED invalide.');
  // A byte order mark would stick to the first column's name, and the date column would not be
  // found.
  const rows = csvRows(text.replace(/^\uFEFF/, ''));
  if (!rows) throw new ServiceError('invalid', `FRED : fichier CSV incomplet. ${kept}`);
  // Taking the header off leaves only figures in the rows. An empty file gives an empty header and
  // ends in the error for an unexpected CSV.
  const header = (rows.shift() ?? []).map(name => name.toUpperCase());
  const date = header.findIndex(name => name === 'OBSERVATION_DATE' || name === 'DATE');
  // The column is found by its series identifier, so a file for another series is refused and not
  // read as this one.
  const value = header.indexOf(fredSeries[key].seriesId);
  if (date < 0 || value < 0)
    throw new ServiceError(
      'invalid',
      `${label} : FRED n’a pas renvoyé le CSV attendu. Le site peut être temporairement indisponible.`,
    );
  // Periods are dated by their first day, so other dates are left out. A row too short to have
  // both cells fails one of the two tests.
  const figures = rows
    .filter(row => row[date]?.endsWith('-01') && decimalNumber.test(row[value]))
    .map(row => ({ date: row[date], value: Number(row[value]) }));
  const observations = completePeriods(figures, definition, fetchedAt);
  // A comparison needs two values, and MacroSeriesRecord promises at least two.
  if (observations.length < 2)
    throw new ServiceError('invalid', `${label} : moins de deux périodes complètes valides reçues de FRED.`);
  return record(definition, observations, fetchedAt);
}

/**
 * Gives the text of a successful answer and sorts the others by status: 429 is a quota, 401 and
 * 403 are missing rights, and the rest count as network failures.
 */
async function readAnswer(response: Response): Promise<string> {
  const { ok, status } = response;
  if (ok) return response.text();
  if (status === 429)
    throw new ServiceError(
      'quota',
      'FRED limite temporairement les téléchargements. Les relevés mémorisés restent disponibles.',
    );
  const kind = status === 401 || status === 403 ? 'rights' : 'network';
  throw new ServiceError(kind, `FRED indisponible (HTTP ${status}). ${kept}`);
}

/** The US series from the public downloads of FRED. */
export function createPublicMacroSource(
  storage: StorageArea,
  fetcher?: ServiceRequest['fetcher'],
): MacroSeriesSource {
  const provider: SeriesProvider = {
    service: 'fred',
    storageKey: 'publicFredMacroSeriesV1',
    record,
    async fetch(definition, signal) {
      const options = { headers: { Accept: 'text/csv' }, timeout: 15_000, signal, fetcher };
      // The catch covers the request and readAnswer but not the parsing below, whose errors keep
      // their own texts.
      const text = await request(publicMacroUrl(definition, Date.now()), options, readAnswer).catch(error => {
        // An error from readAnswer already has its kind and text; wrapping it again would turn a
        // quota into a network failure.
        if (error instanceof ServiceError) throw error;
        const reason = isTimeout(error) ? 'délai FRED dépassé.' : `connexion FRED impossible. ${kept}`;
        throw new ServiceError('network', `${definition.label} : ${reason}`);
      });
      // The address was built with the time before the download; the record gets the time after
      // it.
      return parsePublicMacroCsv(text, definition, Date.now());
    },
    texts: {
      refused: 'Autorise FRED pour charger les séries publiques gratuites.',
      loading: label => `Sources publiques · États-Unis · ${label} (FRED)…`,
      summary: 'Sources publiques FRED · États-Unis',
      caveat: 'Gratuit sans clé ; périodes observées, sans consensus ni heure de publication.',
      unknownFailure: `Chargement public indisponible. ${kept}`,
    },
  };
  return createSeriesSource(provider, storage);
}
