import type { IbkrContractRow } from '../../../feeds/relays/ibkr-contracts';
import { equityConId } from '../../../feeds/relays/ibkr-equities';
import type { OfferedChoice } from '../../../shell/offer-choices';
import { type IbkrRelaySnapshot, leadContracts, relayFuture, relayStock } from '../snapshot';

/** What the ticket is about. */
export interface TicketSubject {
  /** The chart's contract for which it was opened; none for a ticket filled by hand. */
  chartSymbol?: string;
  /** The root chosen in the picker. */
  choice: string;
}

/** The contracts that the ticket offers. */
export interface TicketContracts {
  /** The symbol of a stock or a fund. */
  stock?: string;
  instrument?: IbkrContractRow;
  options: OfferedChoice[];
  /** The picker's value. */
  value: string;
  /** Why no order can be made yet. */
  status: string;
  /** The chart shows another stock now. */
  isOutdated: boolean;
}

const stockOf = (symbol: string | undefined) => (symbol && equityConId(symbol) ? symbol : undefined);

function futureOption({ root = '', symbol, expiry = '' }: IbkrContractRow): OfferedChoice {
  const date = `${expiry.slice(6, 8)}/${expiry.slice(4, 6)}/${expiry.slice(0, 4)}`;
  return [`${root} · ${symbol} · échéance ${date}`, root];
}

/** Resolves the ticket's contract. `chartAsset` is the stock that the chart shows now. */
export function ticketContracts(
  snapshot: IbkrRelaySnapshot | undefined,
  { chartSymbol, choice }: TicketSubject,
  chartAsset: string | undefined,
): TicketContracts {
  const stock = stockOf(chartSymbol);
  if (stock) {
    const instrument = relayStock(snapshot, stock);
    const isOutdated = chartAsset !== stock;
    const options: OfferedChoice[] = [['Vérification auprès d’IBKR…', '']];
    if (instrument) options.push([`${stock} · ${instrument.exchange} · ${instrument.currency}`, stock]);
    let status = instrument
      ? ''
      : 'Vérification du titre auprès de TWS. Utilise le relais IBKR de cette version.';
    if (isOutdated) status = 'Le titre du graphique a changé. Rouvre le ticket pour le titre sélectionné.';
    return { stock, instrument, options, value: instrument ? stock : '', status, isOutdated };
  }
  const offered = chartSymbol ? [relayFuture(snapshot, chartSymbol) ?? []].flat() : leadContracts(snapshot);
  const instrument = chartSymbol ? offered[0] : offered.find(({ root }) => root === choice);
  const missing = chartSymbol
    ? 'Résolution de l’échéance du graphique auprès d’IBKR…'
    : 'En attente des échéances NQ / MNQ. Utilise le relais IBKR fourni avec la mise à jour.';
  const options: OfferedChoice[] = [['Saisie manuelle', ''], ...offered.map(futureOption)];
  return {
    instrument,
    options,
    value: instrument?.root ?? '',
    status: offered.length ? '' : missing,
    isOutdated: false,
  };
}

/** The line that names the chart's contract under the form. */
export function contractHint(chartSymbol: string | undefined): string {
  if (!chartSymbol) return '';
  return stockOf(chartSymbol)
    ? `Graphique · ${chartSymbol} · Actions et FNB · USD`
    : `Graphique · ${chartSymbol}. Le contrat IBKR doit correspondre à cette échéance.`;
}
