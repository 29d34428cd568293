import { ServiceError } from '../../../shell/net/service-error';
import { fieldsOf } from '../../../shell/values/records';
import { fundamentalNumber } from '../../fundamental-number';
import { dayOf, type Fields, present, textOf } from '../answers';

/** The route of the stocks' option contracts. */
export const optionsRoute = 'mp/unicornbay/options/contracts';

const amounts = ['bid', 'ask', 'last', 'volume', 'open_interest', 'volatility'] as const;

/** The figures of a contract, in the order of the table. */
export const contractFigures = [...amounts, 'delta', 'gamma', 'theta', 'vega', 'rho'] as const;

/** One call or put at the end of a day; its volatility is in the provider's own scale. */
export interface StockOptionContract extends Partial<Record<(typeof contractFigures)[number], number>> {
  id: string;
  symbol: string;
  expiry: string;
  strike: number;
  type: 'call' | 'put';
  currency?: string;
  tradeDate?: string;
}

function readContract(row: Fields, symbol: string): StockOptionContract[] {
  const given = fieldsOf(row.attributes);
  const { type } = given;
  const expiry = dayOf(given.exp_date);
  const strike = fundamentalNumber(given.strike) ?? 0;
  if (given.underlying_symbol !== symbol || (type !== 'call' && type !== 'put') || !expiry || strike <= 0)
    return [];
  const contract: StockOptionContract = {
    id: String(given.contract ?? row.id ?? ''),
    symbol,
    expiry,
    strike,
    type,
    currency: textOf(given.currency),
    tradeDate: textOf(given.tradetime),
  };
  for (const name of contractFigures) contract[name] = fundamentalNumber(given[name]);
  for (const name of amounts) if (contract[name]! < 0) contract[name] = undefined;
  return [present(contract)];
}

/** Each contract once: the later reading of it. */
export function uniqueContracts(contracts: readonly StockOptionContract[]): StockOptionContract[] {
  return [
    ...new Map(contracts.map(one => [one.id || [one.expiry, one.strike, one.type].join(), one])).values(),
  ];
}

/** The contracts on a stock in an answer; with an expiry, only those of it. */
export function parseEodhdOptionContracts(
  payload: unknown,
  symbol: string,
  expiry?: string,
): StockOptionContract[] {
  const { data } = fieldsOf(payload);
  if (!Array.isArray(data)) throw new ServiceError('invalid', 'Options EODHD : réponse incompatible.');
  const contracts = data.flatMap(row => readContract(fieldsOf(row), symbol));
  return uniqueContracts(contracts.filter(contract => !expiry || contract.expiry === expiry));
}
