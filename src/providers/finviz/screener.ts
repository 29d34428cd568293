import { ServiceError } from '../../shell/net/service-error';
import { fundamentalNumber } from '../fundamental-number';
import { screenerRequest } from './access';
import { finvizQuantity, finvizTable, headerKey, isPage } from './csv';
import { amountsByHeader, type FinvizMetric, ratiosByHeader, textFieldsByHeader } from './metrics';
import { type FinvizRequest, longestAnswer, requestFinviz } from './request';

/** What a screener export tells of one stock. */
export interface FinvizScreenerRow {
  symbol: string;
  company: string;
  sector: string;
  industry: string;
  /** Ratios by their key; per cents are points. */
  ratios: Record<string, number>;
  /** Amounts by their key, in dollars, shares or persons. */
  values?: Record<string, number>;
  /** Other facts by their key. */
  details?: Record<string, string>;
  currency?: string;
}

/** One screener export. */
export interface FinvizScreenerSnapshot {
  source: 'finviz';
  /** The whole market, the part that the trader's link names, or a file of his. */
  scope: 'market' | 'screen' | 'import';
  /** When it was read: the export tells no time. */
  fetchedAt: number;
  rows: FinvizScreenerRow[];
  via?: 'api' | 'csv';
  /** The columns that were asked for, where a caller chose them. */
  columns?: string;
}

const mostRows = 20_000;
const symbolForm = /^[A-Z][A-Z\d.-]{0,14}$/;
const unusable = 'Export CSV Finviz vide, trop volumineux ou inexploitable.';

const invalid = (message: string) => new ServiceError('invalid', message);

/** The columns that a table of fields knows, each with its place. */
function columnsOf<Field>(keys: readonly string[], fields: ReadonlyMap<string, Field>) {
  return keys.flatMap((key, place) => {
    const field = fields.get(key);
    return field ? [{ place, field }] : [];
  });
}

const withoutPercent = (text: string, { unit }: FinvizMetric) =>
  unit === 'percent' ? text.replace(/%$/, '') : text;

/** Bare numbers of an export are millions, of dollars or of shares. */
function amountOf(text: string, metric: FinvizMetric): number | undefined {
  const inMillions = metric.unit === 'money' || (metric.unit === 'count' && metric.key !== 'employees');
  return finvizQuantity(withoutPercent(text, metric), { bareMultiplier: inMillions ? 1e6 : 1 });
}

function collect<Field extends { key: string }, Value>(
  cells: readonly string[],
  columns: readonly { place: number; field: Field }[],
  read: (text: string, field: Field) => Value | undefined,
): Record<string, Value> | undefined {
  const found: Record<string, Value> = {};
  for (const { place, field } of columns) {
    const value = read(cells[place], field);
    if (value !== undefined) found[field.key] = value;
  }
  return Object.keys(found).length ? found : undefined;
}

/** Reads a screener export, downloaded or saved by the trader. */
export function parseFinvizCsv(csv: string, fetchedAt = Date.now()): FinvizScreenerSnapshot {
  if (!csv.trim() || csv.length > longestAnswer || !(Number.isSafeInteger(fetchedAt) && fetchedAt > 0))
    throw invalid(unusable);
  const { keys, rows: lines, count } = finvizTable(csv);
  const symbolAt = keys.findIndex(key => key === 'ticker' || key === 'symbol');
  const [companyAt, sectorAt, industryAt, currencyAt] = ['company', 'sector', 'industry', 'currency'].map(
    key => keys.indexOf(key),
  );
  const ratioColumns = columnsOf(keys, ratiosByHeader);
  const amountColumns = columnsOf(keys, amountsByHeader);
  const textColumns = columnsOf(keys, textFieldsByHeader);
  if (symbolAt < 0 || !(ratioColumns.length + amountColumns.length) || count > mostRows)
    throw invalid('L’export Finviz doit inclure Ticker et des colonnes de données financières.');

  const rows = new Map<string, FinvizScreenerRow>();
  for (const cells of lines) {
    const symbol = cells[symbolAt]?.toUpperCase();
    if (!symbolForm.test(symbol) || rows.has(symbol)) continue;
    const ratios = collect(cells, ratioColumns, (text, metric) =>
      fundamentalNumber(withoutPercent(text, metric)),
    );
    const values = collect(cells, amountColumns, amountOf);
    if (!ratios && !values) continue;
    const details = collect(cells, textColumns, text =>
      /^(?:none|null|n\/a|na|[—-])?$/i.test(text) ? undefined : text.slice(0, 160),
    );
    const currency = cells[currencyAt] ?? '';
    rows.set(symbol, {
      symbol,
      company: cells[companyAt]?.slice(0, 160) || symbol,
      sector: cells[sectorAt]?.slice(0, 100) ?? '',
      industry: cells[industryAt]?.slice(0, 120) ?? '',
      ratios: ratios ?? {},
      ...(values && { values }),
      ...(details && { details }),
      ...(/^[A-Z]{3}$/.test(currency) && { currency }),
    });
  }
  if (!rows.size) throw invalid('Aucun titre avec données financières exploitables dans l’export Finviz.');
  return { source: 'finviz', scope: 'import', fetchedAt, rows: [...rows.values()] };
}

/** The ratio that a label of a Finviz page names, with the number beside it. */
export function finvizRatio(label: string, value: string): [key: string, value: number] | undefined {
  const metric = ratiosByHeader.get(headerKey(label));
  const number = metric && fundamentalNumber(withoutPercent(value.trim(), metric));
  return number === undefined ? undefined : [metric!.key, number];
}

const connection = 'Connexion au Screener Finviz indisponible.';
const status = 'Export du Screener Finviz indisponible.';
const refused = 'Accès Finviz refusé. Vérifie le jeton et l’abonnement Elite.';
const texts = {
  connection,
  reading: connection,
  redirect: status,
  status,
  rights: refused,
  size: unusable,
  body: unusable,
};

/** Downloads the screener export of a token or of the trader's own export link. */
export async function fetchFinvizScreener(
  access: unknown,
  options: Pick<FinvizRequest, 'fetcher' | 'signal' | 'budget' | 'first'> = {},
): Promise<FinvizScreenerSnapshot> {
  const request = screenerRequest(access);
  if (!request)
    throw new ServiceError(
      'rights',
      'Saisis un jeton Finviz Elite ou un lien officiel d’export du Screener.',
    );
  const csv = await (await requestFinviz(request.address, { ...options, texts })).text();
  if (isPage(csv)) throw new ServiceError('rights', refused);
  return { ...parseFinvizCsv(csv), scope: request.scope };
}

/** Whether a stored value is a screener export. */
export function isScreenerSnapshot(value: unknown): value is FinvizScreenerSnapshot {
  const { source, fetchedAt, rows } = (value ?? {}) as Partial<FinvizScreenerSnapshot>;
  return (
    source === 'finviz' && fetchedAt! > 0 && fetchedAt! <= 8.64e15 && Array.isArray(rows) && rows.length > 0
  );
}
