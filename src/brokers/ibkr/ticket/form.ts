/*
 * Works out which IBKR contract an order ticket is about and keeps the ticket's form in step with
 * it. `ticketContracts` resolves the subject against a relay snapshot, `sync` writes the result
 * into the fields, and `read` turns the fields back into an order body. The typed values live only
 * in the DOM, so `read` depends on `sync` having run first for the same contracts.
 */
import { type IbkrContractRow, ibkrDatedMicroRoot } from '../../../feeds/relays/ibkr-contracts';
import { equityConId } from '../../../feeds/relays/ibkr-equities';
import { $ } from '../../../shell/lookup';
import { type OfferedChoice, offerChoices } from '../../../shell/offer-choices';
import { paintDisabled, paintHidden, paintText } from '../../../shell/paint';
import { paintMessage } from '../../../trading/desk/message-line';
import { microOrderTypes } from '../orders/check';
import { type IbkrRelaySnapshot, leadContracts, relayFuture, relayStock } from '../snapshot';
import type { OrderBody, PlainOrder } from '../types';

/** What the ticket is about. */
export interface TicketSubject {
  account: string;
  /** The chart's contract for which it was opened; none for a ticket filled by hand. */
  chartSymbol?: string;
  /** The root chosen in the picker. */
  choice: string;
}

/**
 * A symbol for which `equityConId` finds nothing counts as no stock here, and so takes the futures
 * path in `ticketContracts`.
 */
const stockOf = (symbol: string | undefined) => (symbol && equityConId(symbol) ? symbol : undefined);

function futureOption({ root = '', symbol, expiry = '' }: IbkrContractRow): OfferedChoice {
  // Takes `expiry` as year, month, day: 20250321 reads 21/03/2025. A missing one leaves just the
  // two slashes.
  const date = `${expiry.slice(6, 8)}/${expiry.slice(4, 6)}/${expiry.slice(0, 4)}`;
  return [`${root} · ${symbol} · échéance ${date}`, root];
}

/** Resolves the ticket's contract. `chartAsset` is the stock that the chart shows now. */
export function ticketContracts(
  snapshot: IbkrRelaySnapshot | undefined,
  { chartSymbol, choice }: TicketSubject,
  chartAsset: string | undefined,
) {
  const stock = stockOf(chartSymbol);
  if (stock) {
    const instrument = relayStock(snapshot, stock);
    const isOutdated = chartAsset !== stock;
    // The empty value stays selected until the relay knows the stock; only then is there an option
    // for `stock` to select.
    const options: OfferedChoice[] = [['Vérification auprès d’IBKR…', '']];
    if (instrument) options.push([`${stock} · ${instrument.exchange} · ${instrument.currency}`, stock]);
    let status = instrument
      ? ''
      : 'Vérification du titre auprès de TWS. Utilise le relais IBKR de cette version.';
    // Set last because a changed chart outweighs a check that is still pending: the ticket blocks
    // orders on `isOutdated` even with an instrument at hand.
    if (isOutdated) status = 'Le titre du graphique a changé. Rouvre le ticket pour le titre sélectionné.';
    return { stock, instrument, options, value: instrument ? stock : '', status, isOutdated };
  }
  // A chart contract yields a list of one, or an empty one while unresolved, so both cases share
  // the code below.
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

/** The contracts that the ticket offers, the chosen one, and in `status` why no order can be made yet. */
type TicketContracts = ReturnType<typeof ticketContracts>;

/** The line that names the chart's contract under the form. */
function contractHint(chartSymbol: string | undefined): string {
  if (!chartSymbol) return '';
  return stockOf(chartSymbol)
    ? `Graphique · ${chartSymbol} · Actions et FNB · USD`
    : `Graphique · ${chartSymbol}. Le contrat IBKR doit correspondre à cette échéance.`;
}

/** The fields of the IBKR order ticket. */
export function ticketForm() {
  const element = $<HTMLFormElement>('ibkr-order-form')!;
  const picker = $<HTMLSelectElement>('ibkr-ticket-contract')!;
  const input = (name: string) => element.elements.namedItem(name) as HTMLInputElement;
  const select = (name: string) => element.elements.namedItem(name) as HTMLSelectElement;
  const caption = (field: HTMLElement, text: string) => paintText(field.previousElementSibling!, text);

  // The `price` field changes meaning with the type: STP and STP LMT take it as the trigger, TRAIL
  // as a distance in points, LMT as the price itself. STP LMT needs `limit` as well, and MKT shows
  // neither.
  function syncPrice(): void {
    const type = select('type').value;
    const name =
      type === 'TRAIL' ? 'Distance suiveuse (pts)' : type.startsWith('STP') ? 'Déclenchement' : 'Prix';
    caption(input('price'), name);
    for (const [field, isUsed] of [
      [input('price'), type !== 'MKT'],
      [input('limit'), type === 'STP LMT'],
    ] as const) {
      paintHidden(field.parentElement!, !isUsed);
      // A hidden field with a wrong value would keep the form from being submitted.
      paintDisabled(field, !isUsed);
    }
  }

  return {
    element,
    picker,
    accountField: select('account'),
    // Absent values become empty strings, so nothing lingers from an earlier order. Setting
    // `value` from code fires no input event: `sync` must follow to show the right price fields.
    fill({ side, type, quantity, price, limit }: PlainOrder): void {
      for (const [name, value] of Object.entries({ side, type, quantity, price, limit }))
        input(name).value = String(value ?? '');
    },
    /** Offers the accounts, and the contracts of what the ticket is about. */
    sync(ids: readonly string[], offered: TicketContracts, subject: TicketSubject): void {
      const { stock, instrument, options, value, status } = offered;
      const { account, chartSymbol, choice } = subject;
      const listed = ids.map(id => [id, id] as const);
      offerChoices(select('account'), [['Choisir un compte IBKR', ''], ...listed]);
      // An account that is no longer listed falls back to the prompt rather than to another
      // account.
      select('account').value = ids.includes(account) ? account : '';
      const type = select('type');
      for (const option of type.options)
        paintDisabled(
          option,
          Boolean(ibkrDatedMicroRoot(chartSymbol)) && !microOrderTypes.includes(option.value),
        );
      // Must come before `syncPrice`, which shows the price fields for whichever type is selected
      // by then.
      if (type.selectedOptions[0]?.disabled) type.value = 'LMT';
      syncPrice();
      offerChoices(picker, options);
      picker.value = value;
      paintDisabled(picker, chartSymbol !== undefined);
      paintText($('ibkr-ticket-title')!, stock ? `Ordre IBKR · ${stock}` : 'Comptes IBKR');
      caption(picker, stock ? 'Titre IBKR' : 'Échéance IBKR');
      caption(input('quantity'), stock ? 'Nombre d’actions ou de parts' : 'Quantité');
      const isGiven = Boolean(chartSymbol || choice);
      input('conId').readOnly = input('exchange').readOnly = isGiven;
      // While the contract is unresolved this empties `conId`, so that an earlier contract's id
      // can't go out under the new subject. A manual ticket keeps what was typed.
      if (isGiven) input('conId').value = String(instrument?.conId ?? '');
      if (instrument) input('exchange').value = instrument.exchange;
      paintMessage($('ibkr-ticket-contract-status'), { text: status });
      paintMessage($('ibkr-ticket-hint'), { text: contractHint(chartSymbol) });
    },
    /** The order that the fields describe. */
    read({ stock, instrument }: TicketContracts): OrderBody {
      const type = select('type').value as OrderBody['type'];
      // A missing `symbol` tells the ticket that this is neither a stock nor a dated micro
      // contract. An empty number field reads as NaN; price fields that the type doesn't use give
      // null, whatever they still hold.
      return {
        account: select('account').value,
        conId: input('conId').valueAsNumber,
        exchange: input('exchange').value,
        side: select('side').value as OrderBody['side'],
        quantity: input('quantity').valueAsNumber,
        type,
        price: type === 'MKT' ? null : input('price').valueAsNumber,
        limit: type === 'STP LMT' ? input('limit').valueAsNumber : null,
        ...(stock && { secType: 'STK', symbol: stock }),
        ...(ibkrDatedMicroRoot(instrument?.symbol) && { symbol: instrument?.symbol }),
      };
    },
  };
}
