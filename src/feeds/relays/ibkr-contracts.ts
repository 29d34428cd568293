import { calendarDay } from '../../market-time/time/clock';
import { leadIndexMonth } from '../../market-time/time/lead-month';
import type { Contract } from '../types';

/** A contract as the IBKR relay resolved it. */
export interface IbkrContractRow {
  conId: number;
  /** The local symbol, such as NQH6. */
  symbol: string;
  root?: string;
  secType: 'FUT' | 'STK';
  exchange: string;
  currency: string;
  /** YYYYMMDD. */
  expiry?: string;
  /** YYYYMM of a micro future. */
  contractMonth?: string;
  tickSize?: number;
  multiplier?: number | string;
}

const monthLetters = 'FGHJKMNQUVXZ';
const quarterLetters = 'HMUZ';
const datedIndex = /^(MNQ|NQ)([HMUZ])(\d{1,2}|\d{4})$/i;

/** An IBKR contract id. */
export const isConId = (id: unknown): id is number =>
  Number.isInteger(id) && (id as number) >= 1 && (id as number) <= 2_147_483_647;

/** The year that ends with some digits, nearest to a reference year. */
export function nearestYear(digits: string, reference: number): number {
  const cycle = 10 ** digits.length;
  const year = Number(digits);
  return digits.length === 4 ? year : year + cycle * Math.round((reference - year) / cycle);
}

/**
 * The contract that IBKR charts for an index choice: the one that it now trades, or the expiry that `id` names. Nothing
 * for another product, or after that expiry.
 */
export function ibkrIndexContract(choice: Contract, id: string, now = Date.now()): Contract | undefined {
  const prefix = `CON.${choice.symbolId}.`;
  const lead = leadIndexMonth(now);
  const idOf = (month: string) => prefix + quarterLetters[Number(month.slice(4)) / 3 - 1] + month.slice(2, 4);
  const wanted = id === choice.id ? idOf(lead) : id;
  const [, letter, decade, year] = /([HMUZ])(\d)(\d)$/.exec(wanted) ?? [];
  if (!letter || wanted !== prefix + letter + decade + year) return undefined;
  const month =
    lead.slice(0, 2) + decade + year + String(3 * quarterLetters.indexOf(letter) + 3).padStart(2, '0');
  // It trades on for the week in which the next one has taken the lead.
  if (month < leadIndexMonth(now - 5 * calendarDay)) return undefined;
  const isThisDecade = decade === String(new Date(now).getUTCFullYear())[2];
  return {
    ...choice,
    id: wanted,
    name: choice.name + letter + (isThisDecade ? year : decade + year),
    activeContract: month === lead,
  };
}

/** Whether a relay's contract is the dated index future of a chart symbol, however many digits name its year. */
export function sameIbkrFuture(symbol: string, contract?: Partial<IbkrContractRow>): boolean {
  const [, root, letter, year] = datedIndex.exec(symbol) ?? [];
  if (!root || typeof contract?.expiry !== 'string') return false;
  const local = (root + letter).toUpperCase() + year.at(-1);
  return contract.symbol === local && contract.expiry.slice(0, 4).endsWith(year);
}

/** Whether a relay's contract is the stock or fund of a symbol. */
export function sameIbkrEquity(symbol: unknown, contract?: Partial<IbkrContractRow>): boolean {
  return (
    typeof symbol === 'string' &&
    /^[A-Z][A-Z\d.-]{0,11}$/.test(symbol) &&
    contract?.symbol === symbol &&
    contract.secType === 'STK' &&
    contract.exchange === 'SMART' &&
    contract.currency === 'USD' &&
    isConId(contract.conId)
  );
}

/** The expiry month (YYYYMM) of a dated index future within a year of now. */
export function ibkrFutureMonth(symbol: string, now = Date.now()): string | undefined {
  const [, , letter, digits] = datedIndex.exec(symbol) ?? [];
  if (!letter) return undefined;
  const thisYear = new Date(now).getUTCFullYear();
  const year = nearestYear(digits, thisYear);
  if (Math.abs(year - thisYear) > 1) return undefined;
  const month = 3 * (quarterLetters.indexOf(letter.toUpperCase()) + 1);
  return `${year}${String(month).padStart(2, '0')}`;
}

interface MicroProduct {
  exchange: string;
  tickSize: number;
  multiplier: number;
  tickValue: number;
  description: string;
}

const microProducts: Readonly<Record<string, MicroProduct>> = {
  MES: {
    exchange: 'CME',
    tickSize: 0.25,
    multiplier: 5,
    tickValue: 1.25,
    description: 'Micro E-mini S&P 500',
  },
  MYM: { exchange: 'CBOT', tickSize: 1, multiplier: 0.5, tickValue: 0.5, description: 'Micro E-mini Dow' },
  MGC: { exchange: 'COMEX', tickSize: 0.1, multiplier: 10, tickValue: 1, description: 'Micro Gold' },
  MCL: {
    exchange: 'NYMEX',
    tickSize: 0.01,
    multiplier: 100,
    tickValue: 1,
    description: 'Micro WTI Crude Oil',
  },
  NNQ: { exchange: 'CME', tickSize: 0.5, multiplier: 0.2, tickValue: 0.1, description: 'E-nano Nasdaq-100' },
};

/** The micro and nano futures that IBKR charts, beside the index futures. */
export const microChartRoots: readonly string[] = Object.keys(microProducts);

const idPrefix = 'IBKR.FUT.';
const datedMicro = /^(MES|MYM|MGC|MCL)([FGHJKMNQUVXZ])(\d{1,2}|\d{4})$/i;
const datedNano = /^NNQ[HMUZ](\d{1,2}|\d{4})$/i;

/** Whether a symbol is the nano future, dated or not: it is shown only, never traded from here. */
export function ibkrNanoChartSymbol(symbol: unknown): boolean {
  return typeof symbol === 'string' && (symbol.toUpperCase() === 'NNQ' || datedNano.test(symbol));
}

/** The root of a dated micro future. */
export function ibkrDatedMicroRoot(symbol: unknown): string | undefined {
  return typeof symbol === 'string' ? datedMicro.exec(symbol)?.[1].toUpperCase() : undefined;
}

/** Whether a symbol is one of the micro or nano futures, dated or not. */
export function ibkrChartFutureSymbol(symbol: unknown): boolean {
  if (typeof symbol !== 'string') return false;
  return microChartRoots.includes(symbol.toUpperCase()) || datedMicro.test(symbol) || datedNano.test(symbol);
}

/** Whether a relay's contract is the dated micro future of a chart symbol, in every detail. */
export function sameIbkrMicroFuture(symbol: string, contract?: Partial<IbkrContractRow>): boolean {
  const [, root, letter, year] = datedMicro.exec(symbol) ?? [];
  const product = root && microProducts[root.toUpperCase()];
  if (!product || !contract) return false;
  const { contractMonth = '', expiry = '' } = contract;
  const month = String(monthLetters.indexOf(letter.toUpperCase()) + 1).padStart(2, '0');
  return (
    contract.symbol === symbol.toUpperCase() &&
    contract.root === root.toUpperCase() &&
    contract.secType === 'FUT' &&
    contract.currency === 'USD' &&
    contract.exchange === product.exchange &&
    contract.tickSize === product.tickSize &&
    contract.multiplier === product.multiplier &&
    /^\d{6}$/.test(contractMonth) &&
    contractMonth.slice(0, 4).endsWith(year) &&
    contractMonth.slice(4) === month &&
    /^\d{8}$/.test(expiry) &&
    isConId(contract.conId)
  );
}

/** The micro or nano future of an asset id, as the chart knows it before the relay has named its expiry. */
export function ibkrMicroChartAsset(id: string): Contract | undefined {
  const root = id.startsWith(idPrefix) ? id.slice(idPrefix.length) : '';
  if (!Object.hasOwn(microProducts, root)) return undefined;
  return {
    id,
    symbolId: id,
    name: root,
    microRoot: root,
    ...microProducts[root],
    secType: 'FUT',
    currency: 'USD',
    readOnly: true,
    activeContract: true,
    ...(root === 'NNQ' && { chartDataOnly: true }),
  };
}

/** Every micro and nano future. */
export const microChartAssets: readonly Contract[] = microChartRoots.map(
  root => ibkrMicroChartAsset(idPrefix + root)!,
);

/** The dated contract that a relay charts for a micro or nano root. */
export interface ConfirmedMicroFuture {
  contractSymbol: string;
  conId: number;
  tickSize: number;
  multiplier: number;
}

/** What a relay's answer confirms of a micro or nano root; nothing when any detail is off. */
export function confirmedMicroChartInstrument(
  root: string,
  result: Partial<ConfirmedMicroFuture & Pick<IbkrContractRow, 'secType' | 'currency' | 'exchange'>> & {
    readOnly?: boolean;
  },
): ConfirmedMicroFuture | undefined {
  const product = Object.hasOwn(microProducts, root) ? microProducts[root] : undefined;
  const { contractSymbol, conId, tickSize } = result;
  const told = Number(result.multiplier);
  const isFuture =
    product &&
    result.secType === 'FUT' &&
    result.currency === 'USD' &&
    result.exchange === product.exchange &&
    isConId(conId) &&
    Number.isFinite(tickSize) &&
    tickSize! > 0 &&
    typeof contractSymbol === 'string' &&
    contractSymbol.startsWith(root) &&
    /^[FGHJKMNQUVXZ](\d{1,2}|\d{4})$/.test(contractSymbol.slice(root.length));
  if (!isFuture) return undefined;
  if (root === 'NNQ') {
    const isNano = result.readOnly === true && datedNano.test(contractSymbol);
    if (!isNano || tickSize !== product.tickSize || told !== product.multiplier) return undefined;
  }
  return { contractSymbol, conId, tickSize: tickSize!, multiplier: told > 0 ? told : product.multiplier };
}
