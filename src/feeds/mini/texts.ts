import { equityConId } from '../relays/ibkr-equities';

/** Why Finviz gives no candles. */
export const finvizTexts = {
  permission: 'Finviz attend l’autorisation dans Chrome.',
  quota: 'Limite de requêtes Finviz atteinte.',
} as const;

/** What a relay says, cut to the room of a card; empty for anything but a text. */
export const relayText = (text: unknown, most = 140): string =>
  typeof text === 'string' ? text.slice(0, most) : '';

/** An old relay takes every symbol for a future: its words would mislead on the card of a stock. */
export function stockMessage(symbol: string, message: string): string {
  const isAboutFutures = /(?:échéance|contrat).*CME|CME.*NQ/is.test(message);
  return isAboutFutures && equityConId(symbol) !== undefined
    ? `Le relais IBKR ne prend pas en charge le graphique de l’action ${symbol}.`
    : message;
}
