/*
 * Moves an order between an HTML form and a request for the relay. One table says which order
 * types use which number field. Showing the fields disables the ones that the type doesn't use,
 * and reading skips the disabled ones, so the type has to be applied to the form before it is
 * read.
 */
import { type RithmicOrderRequest, rithmicSymbol } from '../rows';

/**
 * STOP_LIMIT shows price, trigger and both bracket distances; TRAIL shows only trigger and
 * trailTicks.
 */
const levels = {
  price: ['LIMIT', 'STOP_LIMIT'],
  trigger: ['STOP', 'STOP_LIMIT', 'TRAIL'],
  trailTicks: ['TRAIL'],
  targetTicks: ['LIMIT', 'MARKET', 'STOP', 'STOP_LIMIT'],
  stopTicks: ['LIMIT', 'MARKET', 'STOP', 'STOP_LIMIT'],
};
const levelNames = Object.keys(levels) as (keyof typeof levels)[];

/** The order form: it shows the fields of the chosen type, and only those are sent. */
export function createOrderForm(form: HTMLFormElement) {
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;

  function showFields(): void {
    for (const name of levelNames) {
      const isUnused = !levels[name].includes(field('type').value);
      field(name).disabled = isUnused;
      field(name).closest('label')!.hidden = isUnused;
    }
  }
  field('type').addEventListener('change', showFields);
  showFields();

  return {
    setSymbol(symbol: string): void {
      field('symbol').value = symbol;
    },
    fill(draft: RithmicOrderRequest): void {
      // A level that the draft lacks becomes empty, which clears what an earlier draft left there.
      for (const name of ['symbol', 'side', 'quantity', 'type', ...levelNames] as const)
        field(name).value = String(draft[name] ?? '');
      // Setting a value from code fires no change event, so the fields would still follow the
      // former type.
      showFields();
    },
    /** Nothing when the expiry is none. */
    read(): RithmicOrderRequest | undefined {
      const symbol = rithmicSymbol(field('symbol').value.trim().toUpperCase());
      if (!symbol) return undefined;
      const request: RithmicOrderRequest = {
        symbol,
        side: field('side').value as RithmicOrderRequest['side'],
        type: field('type').value as RithmicOrderRequest['type'],
        quantity: field('quantity').valueAsNumber,
      };
      // The value is tested as text: a typed 0 is sent, an empty field is left out.
      for (const name of levelNames)
        if (!field(name).disabled && field(name).value) request[name] = field(name).valueAsNumber;
      return request;
    },
  };
}
