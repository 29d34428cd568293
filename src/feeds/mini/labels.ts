/** Where the candles or the price of a card come from, as the trader reads it. */
export const miniSources = {
  ibkr: 'IBKR',
  ibkrDelayed: 'IBKR · différé',
  ibkrHistory: 'IBKR · historique',
  ibkrDelayedHistory: 'IBKR · historique différé',
  ibkrDaily: 'IBKR · journalier',
  ibkrLastKnown: 'IBKR · dernier historique',
  finviz: 'Finviz différé',
  elite: 'Finviz Elite',
  eliteHistory: 'Finviz Elite · historique',
  eliteLive: 'Finviz Elite · temps réel',
} as const;

/** Whether all candles under a label are IBKR's own; those joined with a provider's are not. */
export const isIbkrSource = (source: string | undefined): boolean =>
  source === miniSources.ibkr || source?.startsWith('IBKR · ') === true;
