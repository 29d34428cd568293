import { globexBounds } from '../../market-time/time/clock';
import { fieldsOf } from '../../shell/values/records';
import type { ZirivezAccount } from '../types';
import type { LossDisplay, MllSource, ZirivezRiskSnapshot } from './types';

const startingBalanceByLossAllowance: Record<number, number> = { 2000: 50_000, 3000: 100_000, 4500: 150_000 };

/** Whether a value is an amount that can be reckoned with. */
export const isAmount = (value: unknown): value is number => Number.isFinite(value);

/** Near its starting balance an account may show the loss that it is allowed where the threshold should stand. */
export function isZirivezLossAllowance(value: number, balance: number | undefined): boolean {
  const allowance = Math.abs(value);
  return isAmount(balance) && balance >= startingBalanceByLossAllowance[allowance] - allowance;
}

/** The MLL in force: the dashboard's, else the trade page's, else the typed one. */
export function currentZirivezMll(
  snapshot: ZirivezRiskSnapshot | undefined,
  balance: number | undefined,
): { value?: number; source?: MllSource } {
  const candidates = [
    { value: snapshot?.dashboardMll, source: 'dashboard' },
    { value: snapshot?.mll, source: 'header' },
    { value: snapshot?.enteredMll, source: 'entry' },
  ] as const;
  const found = candidates.filter(({ value }) => isAmount(value));
  return (
    found.find(({ value }) => !isZirivezLossAllowance(value!, balance)) ??
    (found.length ? { source: 'allowance' } : {})
  );
}

/** The margin between an account value and the MLL. */
export const dashboardDmll = (mll: number | undefined, accountValue: number | undefined) =>
  isAmount(mll) && isAmount(accountValue) ? accountValue - mll : undefined;

/** The MLL and the margin to it: reckoned from the live account value where possible, else as VevozudU shows it. */
export function zirivezLossDisplay(
  snapshot: ZirivezRiskSnapshot | undefined,
  accountValue: number | undefined,
  balance: number | undefined,
  dailyPnl?: number,
): LossDisplay {
  const { value: mll, source: mllSource } = currentZirivezMll(snapshot, balance);
  const dmll = dashboardDmll(mll, accountValue);
  if (dmll !== undefined) {
    const sessionDmll = isAmount(dailyPnl) ? dmll - dailyPnl : undefined;
    return { mll, mllSource, dmll, dmllSource: 'calculated', sessionDmll };
  }
  if (isAmount(snapshot?.dmll)) return { mll, mllSource, dmll: snapshot.dmll, dmllSource: 'zirivez' };
  return { mll, mllSource };
}

/** An amount of dollars as the trader types or pastes it, in English or French notation. */
export function parseZirivezMll(text: string): number | undefined {
  const bare = text
    .trim()
    .replace(/^(maximum loss limit|mll)\s*:\s*/i, '')
    .replace(/[\u2212\u2013]/g, '-')
    .replace(/\s*USD?$/i, '')
    .trim()
    .replace(/^(-?)\$\s*/, '$1')
    .replace(/\s*\$$/, '')
    .trim();
  if (/^-?\d{1,3}(,\d{3})+(\.\d\d?)?$/.test(bare)) return Number(bare.replaceAll(',', ''));
  if (/^-?(\d+|\d{1,3}([ \u00a0\u202f]\d{3})+)([.,]\d\d?)?$/.test(bare))
    return Number(bare.replace(/\s/g, '').replace(',', '.'));
  return undefined;
}

/** The threshold that lies a margin below an account value, exact to the cent. */
export function mllFromAccountValue(
  accountValue: number | undefined,
  margin: number | undefined,
): number | undefined {
  if (!isAmount(accountValue) || !isAmount(margin)) return undefined;
  return (Math.round(accountValue * 100) - Math.round(margin * 100)) / 100;
}

/** The threshold of a stored record, while it is for this account's name and this trading day. */
export function currentEnteredMll(record: unknown, account: ZirivezAccount, now: number): number | undefined {
  const { name, session, value } = fieldsOf(record);
  return name === account.name && session === globexBounds(now).start && isAmount(value) ? value : undefined;
}

/** What the trader's entry in the MLL dialog comes to: the threshold to store, or why not. */
export function enteredThreshold(
  type: 'threshold' | 'distance',
  text: string,
  { accountValue, balance }: { accountValue?: number; balance?: number },
): { value: number } | { error: string } {
  const distance = type === 'distance';
  const amount = parseZirivezMll(distance ? text.replace(/^\s*DMLL\s*:\s*/i, '') : text);
  if (amount === undefined)
    return {
      error: distance
        ? 'Saisis la marge actuelle en dollars US.'
        : 'Saisis le seuil du compte en dollars US.',
    };
  const value = distance ? mllFromAccountValue(accountValue, amount) : amount;
  if (value === undefined)
    return {
      error: 'Valeur du compte en direct indisponible. Attends une mise à jour pour enregistrer la marge.',
    };
  if (isZirivezLossAllowance(value, balance))
    return {
      error:
        'Ce montant ressemble à une marge. Sélectionne Marge restante (DMLL). La valeur du compte est lue en direct.',
    };
  return { value };
}
