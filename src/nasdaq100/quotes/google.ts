/*
 * Reads one stock's quote from its public Google Finance page. The page is fetched, parsed as HTML
 * and checked to be the stock that was asked for, in dollars, before any number is taken from it.
 * Failure is told by one kind of error, whose status lets the caller recognise a refusal.
 */
import { endpoints } from '../../shell/endpoints';
import { parseAddress } from '../../shell/net/parse-address';
import { request } from '../../shell/net/request';
import type { NasdaqQuote } from './quote';

/** Why a page gave no quote; the status where the site refused it. */
export class GoogleFinanceError extends Error {
  /**
   * The status is missing when the site did answer but its page held no usable quote.
   */
  constructor(
    message: string,
    readonly status?: number,
  ) {
    super(message);
  }
}

/** Reads a quote page; undefined when it shows another stock, or no quote. */
export function parseGoogleFinanceQuote(
  html: string,
  symbol: string,
  received: number,
): NasdaqQuote | undefined {
  const page = new DOMParser().parseFromString(html, 'text/html');
  const link = page.querySelector('link[rel="canonical"]')?.getAttribute('href') ?? '';
  const address = parseAddress(link, endpoints.google.url);
  const block = page.querySelector('.zhtAvb');
  // The canonical link tells which stock the page is about, such as /finance/quote/XYZ:NASDAQ.
  // Decoding matters because the colon may be written as %3A.
  const isAsked = address && decodeURIComponent(address.pathname) === `/finance/quote/${symbol}:NASDAQ`;
  // A missing block gives an empty text and fails here too, so the code below can count on the
  // block.
  if (!isAsked || !/\bUSD\b/.test(block?.querySelector('.jZZ2de')?.textContent ?? '')) return undefined;

  // Reads a number only if the whole text fits: "$1,234.50" with the prefix "$" gives 1234.5, and
  // "−0.52%" with the suffix "%" gives -0.52. The typographic minus has to be replaced, as Number
  // doesn't know it. Anything else gives undefined, not zero.
  const read = (name: string, prefix = '', suffix = '') => {
    const content = block!.querySelector(`[jsname="${name}"]`)?.textContent ?? '';
    const text = content.trim().replace('−', '-').replaceAll(',', '');
    const inner = text.slice(prefix.length, text.length - suffix.length);
    const isNumber = text.startsWith(prefix) && text.endsWith(suffix) && /^[+-]?\d+(?:\.\d+)?$/.test(inner);
    return isNumber ? Number(inner) : undefined;
  };
  const price = read('Pdsbrc', '$');
  // The price is required; the change and the per cent may be missing.
  if (!(price! > 0)) return undefined;
  return {
    price,
    change: read('xnruHf'),
    percent: read('vY9t3b', '', '%'),
    time: received,
    tradeTime: false,
    feed: 'Google Finance',
  };
}

/** Reads the quote of one stock from its public page. */
export async function googleFinanceQuote(symbol: string, signal?: AbortSignal): Promise<NasdaqQuote> {
  const name = encodeURIComponent(`${symbol}:NASDAQ`);
  const address = `${endpoints.google.url}/finance/quote/${name}?hl=en`;
  const page = await request(address, { redirect: 'follow', signal }, async response => {
    if (!response.ok) throw new GoogleFinanceError('Google Finance indisponible.', response.status);
    return response.text();
  });
  // The time is that of receipt, not of a trade, which is why the quote says tradeTime false.
  const quote = parseGoogleFinanceQuote(page, symbol, Date.now());
  // Without a status this doesn't count as a refusal, so googleQuotes goes on with its next group.
  if (!quote) throw new GoogleFinanceError('Cotation Google Finance indisponible.');
  return quote;
}
