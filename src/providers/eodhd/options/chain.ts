/*
 * Loads the option contracts of one stock and one expiry and cuts them down to a sample of
 * strikes. The expiry is the one chosen or the next one the provider lists; its pages are read in
 * turn, then a reference price is found and `stockOptionSlice` centres the sample on it. The
 * contracts are required, so their failures reach the caller, while a missing close only changes
 * how the sample is centred.
 */
import { calendarDay, sessionClock } from '../../../market-time/time/clock';
import { fieldsOf } from '../../../shell/values/records';
import { fundamentalNumber } from '../../fundamental-number';
import { dayOf, requireRosterSymbol } from '../answers';
import { type EodhdJson, type EodhdQuery, eodhdJson } from '../client';
import { utcDay } from '../news/articles';
import {
  optionsRoute,
  parseEodhdOptionContracts,
  type StockOptionContract,
  uniqueContracts,
} from './contracts';
import { type StockOptionSlice, stockOptionSlice } from './slice';

/** What the trader wants to see. */
export interface StockOptionChoice {
  symbol: string;
  /** Empty for the next one. */
  expiry?: string;
  reference?: number;
  strikes?: number;
}

/** A sample of one expiry of a stock's options. */
export interface StockOptionChain extends StockOptionSlice {
  source: string;
  symbol: string;
  expiry: string;
  received: number;
  /** The pages ended before the chain did. */
  partial: boolean;
  total?: number;
  reference?: number;
  referenceBasis?: string;
}

type Ask = (query: EodhdQuery) => Promise<unknown>;

const pageSize = 1000;
/**
 * The last offset that is asked for, which caps a chain at eleven pages.
 */
const lastOffset = 10_000;

/**
 * One row sorted by expiry is enough. Its date is compared again, so an answer that ignores the
 * filter fails instead of opening an expired chain.
 */
async function nextExpiry(ask: Ask, symbol: string, today: string): Promise<string> {
  const query = { 'filter[exp_date_from]': today, sort: 'exp_date', 'page[limit]': 1, 'page[offset]': 0 };
  const [first] = parseEodhdOptionContracts(await ask(query), symbol);
  if (!first || first.expiry < today) throw new Error('Aucune échéance non expirée reçue pour ce titre.');
  return first.expiry;
}

async function readPages(ask: Ask, symbol: string, expiry: string) {
  const query = { 'filter[exp_date_eq]': expiry, sort: 'strike', 'page[limit]': pageSize };
  const read: StockOptionContract[] = [];
  for (let offset = 0; ; offset += pageSize) {
    const page = fieldsOf(await ask({ ...query, 'page[offset]': offset }));
    read.push(...parseEodhdOptionContracts(page, symbol, expiry));
    // Counts the rows as received, since a full page with unreadable rows must not pass for the
    // last one. The parser above has already thrown if `data` is not an array.
    const size = (page.data as unknown[]).length;
    const total = fundamentalNumber(fieldsOf(page.meta).total);
    // A full first page with a total of 1000 ends the reading; without a total, one more page is
    // asked for to find the end.
    const partial = size >= pageSize && offset + size < (total ?? Infinity);
    if (!partial || offset === lastOffset) return { contracts: uniqueContracts(read), total, partial };
  }
}

/**
 * Takes the first day with a positive close, which is the latest one because the request asks for
 * descending order.
 */
function lastClose(days: unknown, today: string): Pick<StockOptionChain, 'reference' | 'referenceBasis'> {
  const found = (Array.isArray(days) ? days.map(fieldsOf) : []).find(
    ({ date, close }) => dayOf(date) && String(date) <= today && fundamentalNumber(close)! > 0,
  );
  return found
    ? { reference: fundamentalNumber(found.close), referenceBasis: `Clôture EOD ${found.date}` }
    : {};
}

/** Loads the chain of one expiry at the end of the last day. */
export async function loadEodhdStockOptions(
  { symbol, expiry: wanted, reference = 0, strikes }: StockOptionChoice,
  {
    signal,
    now = Date.now(),
    json = eodhdJson,
  }: { signal?: AbortSignal; now?: number; json?: EodhdJson } = {},
): Promise<StockOptionChain> {
  requireRosterSymbol(symbol);
  const today = sessionClock(now).date;
  if (wanted && (!dayOf(wanted) || wanted < today)) throw new Error('Choisis une échéance non expirée.');
  const ask: Ask = query => json(optionsRoute, { 'filter[underlying_symbol]': symbol, ...query }, { signal });
  const expiry = wanted || (await nextExpiry(ask, symbol, today));
  const { contracts, total, partial } = await readPages(ask, symbol, expiry);
  if (!contracts.length)
    throw new Error(
      'Chaîne vide ou non couverte : vérifie le titre, l’échéance et les droits Options EODHD.',
    );

  // The days are another subscription: without it the chain is still shown.
  const recent = { from: utcDay(now - 14 * calendarDay), to: today, order: 'd' };
  // A manual price spares the request. If the closes fail, the reference stays undefined and the
  // sample follows the deltas or the traded volume.
  const price =
    reference > 0
      ? { reference, referenceBasis: 'Prix manuel' }
      : lastClose(await json(`eod/${symbol}.US`, recent, { signal }).catch(() => []), today);
  return {
    source: 'EODHD · US Stock Options',
    symbol,
    expiry,
    received: now,
    partial,
    total,
    ...price,
    ...stockOptionSlice(contracts, { reference: price.reference, strikes }),
  };
}
