/*
 * Asks the relay on this computer for quotes and brings its answer into the view's own form. The
 * answer's outline is checked first, then each quote by itself, so that a bad quote drops one
 * stock while a wrong outline fails the request. Daily bars in the answer become session candles.
 */
import { endpoints } from '../../shell/endpoints';
import { request } from '../../shell/net/request';
import { nasdaqSessionCandles } from './candles';
import type { NasdaqQuote } from './quote';

/** What the relay on the trader's computer tells of some stocks. */
export interface NasdaqRelayReply {
  /** The relay reaches its broker. */
  connected: boolean;
  quotes: Map<string, NasdaqQuote>;
}

const port = 8765;
/**
 * The relay numbers its modes from 1, so mode 3 is "Différé"; a number outside the list shows
 * "IBKR".
 */
const modes = ['Direct', 'Figé', 'Différé', 'Différé figé'];

/** Asks the relay for the quotes of some stocks. */
export async function fetchIBKRSnapshots(
  symbols: readonly string[],
  code: string,
  signal?: AbortSignal,
): Promise<NasdaqRelayReply> {
  const address = `${endpoints.loopback.url}:${port}/nasdaq100-quotes`;
  const headers = { Authorization: `Bearer ${code}` };
  const reply = await request(address, { headers, signal }, async response => {
    if (!response.ok) throw new Error('Erreur du relais IBKR.');
    // An answer that isn't JSON becomes undefined and fails the check below, with its message
    // about the port.
    return response.json().catch(() => undefined);
  });
  const told = reply?.quotes;
  // The last test catches null, whose type is also "object".
  if (typeof reply?.connected !== 'boolean' || typeof told !== 'object' || !told)
    throw new Error('Réponse inattendue sur le port du relais.');

  const quotes = new Map<string, NasdaqQuote>();
  for (const symbol of symbols) {
    // Own keys only, so that a symbol can't hit something every object inherits.
    const quote = Object.hasOwn(told, symbol) ? told[symbol] : undefined;
    // Skips a stock without a finite time or a positive finite price. Past this line the quote
    // surely exists.
    if (!Number.isFinite(quote?.time) || !(quote.price > 0 && quote.price < Infinity)) continue;
    const { change, percent, mode, candles, dailyBars } = quote;
    const sessions = nasdaqSessionCandles(Array.isArray(dailyBars) ? dailyBars : [], quote.time);
    // A null change or per cent becomes undefined, as the quote type expects. Session candles made
    // here replace the relay's for the same period.
    quotes.set(symbol, {
      ...quote,
      change: change ?? undefined,
      percent: percent ?? undefined,
      feed: modes[mode - 1] ?? 'IBKR',
      candles: { ...candles, ...sessions },
    });
  }
  return { connected: reply.connected, quotes };
}
