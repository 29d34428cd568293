import { nearestYear } from '../../feeds/relays/ibkr-contracts';
import type { Contract } from '../../feeds/types';
import { nthWeekday } from '../../market-time/time/cash-calendar';
import { calendarDay, dateText, globexBounds, hour, tradingDate } from '../../market-time/time/clock';
import { leadIndexMonth } from '../../market-time/time/lead-month';
import type { Span } from '../../market-time/types';

/** One of the two nearby contracts that a replay offers. */
export interface ReplayContractChoice {
  id: string;
  name: string;
  label: string;
  /** Date value of the first day of the delivery month. */
  expiry: number;
  /** What a broker's relay is asked for. */
  wireSymbol?: string;
}

/** The roll Mondays (YYYY-MM-DD) on which a contract takes the lead and loses it. */
export interface RollDates {
  incoming: string;
  outgoing: string;
}

/** The time during which a contract leads. */
export interface LeadRange extends RollDates, Span {}

const monthLetters = 'FGHJKMNQUVXZ';
const friday = 5;
const monthName = new Intl.DateTimeFormat('fr-CA', { month: 'short', year: 'numeric', timeZone: 'UTC' });

/** The one spelling of a quarterly contract, such as NQ2025H. A short year needs a time near it. */
export function canonicalReplayContract(code: string, reference?: number): string | undefined {
  const [, product, digits, letter] = /^(MNQ|ENQ|NQ)(\d{1,4})([HMUZ])$/.exec(code) ?? [];
  if (!product) return undefined;
  const year = nearestYear(digits, new Date(reference ?? Number.NaN).getUTCFullYear());
  return year >= 1900 && year <= 9999 ? `${product === 'MNQ' ? 'MNQ' : 'NQ'}${year}${letter}` : undefined;
}

/** When a quarterly contract takes the lead and loses it: four days before a third Friday. */
export function replayCmeRollDates(code: string, reference?: number): RollDates | undefined {
  const canonical = canonicalReplayContract(code, reference);
  if (!canonical) return undefined;
  const year = Number(canonical.slice(-5, -1));
  const month = monthLetters.indexOf(canonical.slice(-1));
  const roll = (of: number) => dateText(nthWeekday(year, of, friday, 3) - 4 * calendarDay);
  return { incoming: roll(month - 3), outgoing: roll(month) };
}

/** The lead period of a quarterly contract, from the Sunday evening before one roll to that before the next. */
export function fileLeadRange(code: string, reference?: number): LeadRange | undefined {
  const rolls = replayCmeRollDates(code, reference);
  const opening = (date: string) => globexBounds(Date.parse(date) + 12 * hour).start;
  return rolls && { ...rolls, start: opening(rolls.incoming), end: opening(rolls.outgoing) };
}

/** The date value of the first day of a month written YYYYMM, or of a month so many later. */
export const monthValue = (month: string, later = 0): number =>
  Date.UTC(Number(month.slice(0, 4)), Number(month.slice(4)) - 1 + later);

/** The delivery months of the two nearby index futures at a time, the leading one first. */
export function indexDeliveries(time: number): number[] {
  const lead = leadIndexMonth(time);
  const hasRolled = tradingDate(time) < monthValue(lead, -2);
  return [monthValue(lead), monthValue(lead, hasRolled ? -3 : 3)];
}

/** The letter and the two-digit year of a delivery month: H25. */
export function deliverySuffix(expiry: number): string {
  const month = new Date(expiry);
  return monthLetters[month.getUTCMonth()] + String(month.getUTCFullYear()).slice(-2);
}

/** A choice of the expiry menu. */
export function contractChoice(idStart: string, name: string, expiry: number): ReplayContractChoice {
  return {
    id: `${idStart}.${deliverySuffix(expiry)}`,
    name,
    label: `${name} · ${monthName.format(expiry)}`,
    expiry,
  };
}

/** The two nearby contracts of a VevozudU NQ or MNQ at a time, the leading one first; none for anything else. */
export function replayContractChoices(
  contract: Pick<Contract, 'id'> | undefined,
  time: number,
): ReplayContractChoice[] {
  const [, idStart, product] = /^(CON\.F\.US\.(MNQ|ENQ))\.[HMUZ]\d\d$/.exec(contract?.id ?? '') ?? [];
  if (!product || !Number.isFinite(time)) return [];
  return indexDeliveries(time).map(expiry => {
    const [letter, , year] = deliverySuffix(expiry);
    return contractChoice(idStart, (product === 'MNQ' ? 'MNQ' : 'NQ') + letter + year, expiry);
  });
}
