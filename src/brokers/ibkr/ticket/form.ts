import { ibkrDatedMicroRoot } from '../../../feeds/relays/ibkr-contracts';
import { $ } from '../../../shell/lookup';
import { offerChoices } from '../../../shell/offer-choices';
import { paintDisabled, paintHidden, paintText } from '../../../shell/paint';
import { microOrderTypes } from '../orders/check';
import type { OrderBody, PlainOrder } from '../types';
import type { TicketContracts, TicketSubject } from './contracts';

/** The fields of the IBKR order ticket. */
export function ticketForm() {
  const element = $<HTMLFormElement>('ibkr-order-form')!;
  const picker = $<HTMLSelectElement>('ibkr-ticket-contract')!;
  const input = (name: string) => element.elements.namedItem(name) as HTMLInputElement;
  const select = (name: string) => element.elements.namedItem(name) as HTMLSelectElement;
  const caption = (field: HTMLElement, text: string) => paintText(field.previousElementSibling!, text);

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
    offerAccounts(ids: readonly string[], chosen: string): void {
      const listed = ids.map(id => [id, id] as const);
      offerChoices(select('account'), [['Choisir un compte IBKR', ''], ...listed]);
      select('account').value = ids.includes(chosen) ? chosen : '';
    },
    fill({ side, type, quantity, price, limit }: PlainOrder): void {
      for (const [name, value] of Object.entries({ side, type, quantity, price, limit }))
        input(name).value = String(value ?? '');
    },
    syncContracts(
      { stock, instrument, options, value }: TicketContracts,
      { chartSymbol, choice }: TicketSubject,
    ) {
      const type = select('type');
      for (const option of type.options)
        paintDisabled(
          option,
          Boolean(ibkrDatedMicroRoot(chartSymbol)) && !microOrderTypes.includes(option.value),
        );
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
      if (isGiven) input('conId').value = String(instrument?.conId ?? '');
      if (instrument) input('exchange').value = instrument.exchange;
    },
    /** The order that the fields describe. */
    read({ stock, instrument }: TicketContracts): OrderBody {
      const type = select('type').value as OrderBody['type'];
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
