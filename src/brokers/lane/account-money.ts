import { decimal, missing } from '../../shell/formats';

const formats = new Map<string, ReturnType<typeof decimal>>();

/** An amount in an account's own currency; a dash while that isn't known. */
export function accountMoney(amount: number | undefined, currency = ''): string {
  if (!/^[A-Z]{3}$/.test(currency)) return missing;
  if (!formats.has(currency))
    formats.set(currency, decimal({ style: 'currency', currency, currencyDisplay: 'code' }));
  return formats.get(currency)!(amount);
}
