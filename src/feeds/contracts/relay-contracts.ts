import { leadIndexMonth } from '../../market-time/time/lead-month';
import { nearestYear } from '../relays/ibkr-contracts';
import type { Contract } from '../types';
import { nasdaqIndexChoices } from './contract-choice';

const quarterLetters = 'HMUZ';

/**
 * The Nasdaq-100 futures among a relay's rows. Of each product the month that is now traded is the active one, else
 * the nearest of those listed.
 */
export function externalFeedContracts(
  rows: readonly { symbol?: string }[],
  now: number = Date.now(),
): Contract[] {
  const thisYear = new Date(now).getUTCFullYear();
  const lead = leadIndexMonth(now);
  const listed = rows.flatMap(({ symbol }) => {
    const [, root, letter, digits] = symbol?.match(/^(M?NQ)([HMUZ])(\d{1,2})$/) ?? [];
    const choice = nasdaqIndexChoices.find(({ id }) => id === root);
    if (!choice) return [];
    const year = nearestYear(digits, thisYear);
    const month = `${year}${String(3 * (quarterLetters.indexOf(letter) + 1)).padStart(2, '0')}`;
    const twoDigits = String(year % 100).padStart(2, '0');
    const contract: Contract = {
      ...choice,
      id: `CON.${choice.symbolId}.${letter}${twoDigits}`,
      name: `${root}${letter}${year % 10}`,
    };
    return [{ contract, month }];
  });
  return listed.map(({ contract, month }) => {
    const months = listed
      .filter(other => other.contract.symbolId === contract.symbolId)
      .map(row => row.month);
    const traded = months.includes(lead) ? lead : nearest(months, lead);
    return { ...contract, activeContract: month === traded };
  });
}

/** The first month not before the lead one, else the last before it. */
function nearest(months: readonly string[], lead: string): string | undefined {
  const sorted = [...months].sort();
  return sorted.find(month => month >= lead) ?? sorted.at(-1);
}
