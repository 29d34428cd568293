/*
 * Loads Finviz Elite exports and turns their rows into quotes. There are two ways in, one for up
 * to ten stocks and one for the Nasdaq-100 with more facts per company; both share `requestQuotes`
 * for the download and `readQuotes` for the reading. Symbols are brought into one form first,
 * since they are matched against the rows and set the order of the result. A row that is doubtful
 * is left out, and the reading fails only when no quote remains.
 */
import { ServiceError } from '../../shell/net/service-error';
import { finvizApiToken } from './access';
import { finvizAddress } from './address';
import { finvizQuantity, finvizTable, isPage } from './csv';
import type { FinvizEvent } from './events/event';
import { parseFinvizEventCsv } from './events/export';
import { type FinvizRequest, requestFinviz } from './request';

/** The price of one stock. Finviz gives no trade time: `fetchedAt` of the snapshot is the only one. */
export interface FinvizQuote {
  /** With a dash before a share class. */
  symbol: string;
  price: number;
  /** Change of the day in per cent; absent while Finviz shows none. */
  changePct?: number;
  volume?: number;
}

/** What the Nasdaq-100 export adds to a quote, each where it is known; per cents are points. */
export interface FinvizNasdaqQuote extends FinvizQuote {
  company?: string;
  sector?: string;
  industry?: string;
  earnings?: string;
  weekPct?: number;
  sma200Pct?: number;
  high52Pct?: number;
  low52Pct?: number;
  marketCap?: number;
  previousClose?: number;
  dayOpen?: number;
  dayHigh?: number;
  dayLow?: number;
}

/** The quotes of one export, in the order in which they were asked for. */
export interface FinvizQuoteSnapshot<Quote extends FinvizQuote = FinvizQuote> {
  source: 'Finviz';
  fetchedAt: number;
  quotes: Quote[];
  /** The dates of earnings that the same export told. */
  earnings?: FinvizEvent[];
}

type QuoteRequest = Pick<FinvizRequest, 'fetcher' | 'signal'> & { symbols: readonly string[] };

/**
 * Compared with the length of the text, so it counts characters rather than bytes.
 */
const longestExport = 64 * 1024;
const nasdaqColumns = '1,2,3,4,6,42,54,57,58,65,66,67,68,81,86,87,88';

const invalid = (message: string) => new ServiceError('invalid', message);

/**
 * Brings symbols into one form before counting them: `brk.b` and `BRK-B` become one entry and
 * count once against `most`. The first appearance decides the order.
 */
function normalizeSymbols(symbols: readonly string[], most: number, refusal: string): string[] {
  if (!Array.isArray(symbols)) throw invalid('Choisis les titres à suivre dans Finviz.');
  const forms = symbols.map(symbol => String(symbol).trim().toUpperCase().replaceAll('.', '-'));
  // A letter, up to nine more letters or digits, then perhaps a share class after a dash. A comma
  // can't pass, so the list joined for the request stays unambiguous.
  if (!forms.every(symbol => /^[A-Z][A-Z\d]{0,9}(?:-[A-Z\d]{1,4})?$/.test(symbol)))
    throw invalid('Symbole Finviz invalide.');
  const unique = [...new Set(forms)];
  if (!unique.length || unique.length > most) throw invalid(refusal);
  return unique;
}

/** One to ten symbols as the quote export takes them. */
export function normalizeFinvizLiveSymbols(symbols: readonly string[]): string[] {
  return normalizeSymbols(symbols, 10, 'Choisis entre un et dix titres pour le flux Finviz.');
}

/** The symbols of the index as the exports take them. */
export function normalizeFinvizNasdaqSymbols(symbols: readonly string[]): string[] {
  return normalizeSymbols(symbols, 110, 'Liste Nasdaq-100 invalide pour le flux Finviz.');
}

/**
 * Tells a cell without a value from an unreadable one. `readQuotes` accepts the first for change
 * and volume but drops the row for the second.
 */
const isEmpty = (cell: string) => /^(?:-{0,2}|—|n\/a)$/i.test(cell);
/**
 * The whole cell must be a plain number; `1,234` and `1e3` give undefined.
 */
const decimal = (cell = '') => (/^[+-]?(?:\d+(?:\.\d*)?|\.\d+)$/.test(cell) ? Number(cell) : undefined);
/**
 * The limit itself is out. A comparison with undefined is false, so a missing value stays missing
 * and callers need no check of their own.
 */
const above = (limit: number, value: number | undefined) => (value! > limit ? value : undefined);

/** A change in per cent; nothing loses more than its price. */
export function percentCell(cell = ''): number | undefined {
  // `1.5 %` gives 1.5; `-100%` and a number without the sign give undefined.
  return above(-100, cell.endsWith('%') ? decimal(cell.slice(0, -1).trimEnd()) : undefined);
}

/**
 * Commas must part groups of three: `1,234` gives 1234, `1234,5` nothing.
 */
function volumeCell(cell: string): number | undefined {
  const volume = /^(?:\d+|\d{1,3}(?:,\d{3})+)$/.test(cell) ? Number(cell.replaceAll(',', '')) : Number.NaN;
  return Number.isSafeInteger(volume) ? volume : undefined;
}

/**
 * The header keys under which each field may appear. The order within a list has no weight,
 * because `placeOf` takes the leftmost column that matches.
 */
const fields = {
  ticker: ['ticker', 'symbol'],
  price: ['price'],
  change: ['change', 'changepct', 'changepercent'],
  volume: ['volume'],
  company: ['company', 'companyname'],
  sector: ['sector'],
  industry: ['industry'],
  earnings: ['earningsdate', 'earnings', 'earningsreportdate'],
  weekPct: ['performanceweek', 'perfweek', 'weekperformance'],
  sma200Pct: ['200daysimplemovingaverage', '200daysma', 'sma200', 'sma200day'],
  high52Pct: ['52weekhigh', '52whigh', 'high52w'],
  low52Pct: ['52weeklow', '52wlow', 'low52w'],
  marketCap: ['marketcap', 'marketcapmil', 'marketcapm', 'marketcapitalization'],
  previousClose: ['previousclose', 'prevclose', 'previouscloseprice'],
  dayOpen: ['open', 'openprice', 'todaysopen', 'openingprice'],
  dayHigh: ['high', 'dayhigh', 'todayshigh', 'intradayhigh'],
  dayLow: ['low', 'daylow', 'todayslow', 'intradaylow'],
};

type Field = keyof typeof fields;
const texts = ['company', 'sector', 'industry', 'earnings'] as const;
/**
 * These are read as per cents, the 52-week columns included; a cell with a price in it gives
 * undefined.
 */
const distances = ['weekPct', 'sma200Pct', 'high52Pct', 'low52Pct'] as const;

/** Refuses what can't be an export of quotes. */
export function checkExport(csv: string, fetchedAt: number, unusable: string, refused: string): void {
  const sound = csv.trim() && csv.length <= longestExport && Number.isSafeInteger(fetchedAt) && fetchedAt > 0;
  // 8.64e15 ms is the latest time that a `Date` can hold.
  if (!sound || fetchedAt > 8.64e15) throw invalid(unusable);
  // A web page in place of the CSV counts as refused access, not as a broken export.
  if (isPage(csv)) throw new ServiceError('rights', refused);
}

/** The readable facts of a Nasdaq-100 row beside its quote. */
function nasdaqFacts(cell: (field: Field) => string): Partial<FinvizNasdaqQuote> {
  const facts: Partial<FinvizNasdaqQuote> = {};
  for (const field of texts) if (!isEmpty(cell(field))) facts[field] = cell(field).slice(0, 160);
  for (const field of distances) facts[field] = percentCell(cell(field));
  // A number without a unit counts in millions, so 3900000 gives 3.9e12.
  facts.marketCap = above(0, finvizQuantity(cell('marketCap'), { bareMultiplier: 1e6 }));
  facts.previousClose = above(0, decimal(cell('previousClose')));
  facts.dayOpen = above(0, decimal(cell('dayOpen')));
  const [high, low] = [decimal(cell('dayHigh')), decimal(cell('dayLow'))];
  // High and low hold only as a pair: a high of 190 with a low of 201 leaves both out, but the
  // quote stays.
  if (low! > 0 && high! >= low!) Object.assign(facts, { dayHigh: high, dayLow: low });
  return facts;
}

function readQuotes(
  csv: string,
  symbols: readonly string[],
  fetchedAt: number,
  nasdaq: boolean,
): FinvizQuoteSnapshot<FinvizNasdaqQuote> {
  checkExport(
    csv,
    fetchedAt,
    'Export de cotations Finviz inexploitable.',
    'Accès à l’export de cotations Finviz Elite refusé.',
  );
  const { headers, keys, rows } = finvizTable(csv);
  // A change in dollars can share its key with the change in per cent; the `$` in the original
  // header tells them apart. A missing column gives -1.
  const placeOf = (field: Field) =>
    keys.findIndex(
      (key, index) => fields[field].includes(key) && !(field === 'change' && headers[index].includes('$')),
    );
  const places = new Map((Object.keys(fields) as Field[]).map(field => [field, placeOf(field)]));
  const has = (field: Field) => places.get(field)! >= 0;
  // The Nasdaq-100 export may lack the change, as the previous close or the opening price can
  // vouch for a row instead.
  if (!has('ticker') || !has('price') || !has('volume') || !(nasdaq || has('change')))
    throw invalid('Colonnes de cotations Finviz manquantes.');

  const found = new Map<string, FinvizNasdaqQuote | undefined>();
  for (const row of rows) {
    // A column at -1 gives undefined, hence an empty cell.
    const cell = (field: Field) => row[places.get(field)!] ?? '';
    const symbol = cell('ticker').toUpperCase().replaceAll('.', '-');
    if (!symbols.includes(symbol)) continue;
    // Of two rows nobody knows which one is right.
    const isRepeated = found.has(symbol);
    // Set before any check, so that an unreadable row counts as seen too. A second row thereby
    // also wipes the quote of the first, and a third finds the symbol still taken.
    found.set(symbol, undefined);
    const price = above(0, decimal(cell('price')));
    const changePct = percentCell(cell('change'));
    const volume = volumeCell(cell('volume'));
    const facts = nasdaq ? nasdaqFacts(cell) : {};
    // `-` is fine as a change and leaves `changePct` undefined; `broken` is not, and then the row
    // needs a previous close or an opening price.
    const hasChange = has('change') && (changePct !== undefined || isEmpty(cell('change')));
    const isReadable = hasChange || facts.previousClose || facts.dayOpen;
    if (isRepeated || !price || !isReadable || (volume === undefined && !isEmpty(cell('volume')))) continue;
    found.set(symbol, { symbol, price, changePct, volume, ...facts });
  }
  // Follows the request, not the export; symbols without a quote simply drop out.
  const quotes = symbols.flatMap(symbol => found.get(symbol) ?? []);
  if (!quotes.length) throw invalid('Aucune cotation Finviz exploitable pour les titres demandés.');
  const snapshot = { source: 'Finviz' as const, fetchedAt, quotes };
  if (!nasdaq || !has('earnings')) return snapshot;
  const quoted = new Set(quotes.map(({ symbol }) => symbol));
  // The same text is read a second time for its events, limited to companies that got a quote.
  const { events } = parseFinvizEventCsv(csv, { observedAt: fetchedAt, symbols: quoted });
  return { ...snapshot, earnings: events.filter(({ kind }) => kind === 'earnings') };
}

/** Reads an export of one to ten quotes. */
export function parseFinvizLiveQuotesCsv(
  csv: string,
  { symbols, fetchedAt = Date.now() }: { symbols: readonly string[]; fetchedAt?: number },
): FinvizQuoteSnapshot {
  return readQuotes(csv, normalizeFinvizLiveSymbols(symbols), fetchedAt, false);
}

async function requestQuotes(
  access: unknown,
  query: Record<string, string>,
  request: Pick<FinvizRequest, 'fetcher' | 'signal' | 'first'>,
): Promise<string> {
  const auth = finvizApiToken(access);
  if (!auth) throw new ServiceError('rights', 'Connecte Finviz Elite pour lire les cotations.');
  const address = finvizAddress('finvizElite', '/export/screener', { type: 'stocks', ...query, auth });
  return (await requestFinviz(address, request)).text();
}

/** Loads the quotes of one to ten stocks in one request. */
export async function loadFinvizLiveQuotes(
  access: unknown,
  { symbols, fetcher, signal }: QuoteRequest,
): Promise<FinvizQuoteSnapshot> {
  // A bad list fails here, before anything is requested.
  const query = { v: '111', t: normalizeFinvizLiveSymbols(symbols).join(',') };
  return parseFinvizLiveQuotesCsv(await requestQuotes(access, query, { fetcher, signal }), { symbols });
}

/** Loads the quotes of the whole Nasdaq-100 with what the same export tells of its companies. */
export async function loadFinvizNasdaqQuotes(
  access: unknown,
  { symbols, fetcher, signal }: QuoteRequest,
): Promise<FinvizQuoteSnapshot<FinvizNasdaqQuote>> {
  const wanted = normalizeFinvizNasdaqSymbols(symbols);
  const query = { v: '152', f: 'idx_ndx', c: nasdaqColumns };
  // `first` lets this request pass the histories that wait for their turn in the request budget.
  const csv = await requestQuotes(access, query, { fetcher, signal, first: true });
  // The clock is read after the answer has arrived, so waiting for a turn doesn't make the quotes
  // look older.
  return readQuotes(csv, wanted, Date.now(), true);
}
