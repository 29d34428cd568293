import type { Bar, Span } from '../../market-time/types';
import type { Contract, LiveMarketState } from '../types';
import { type HistoryPageOptions, readIbkrHistoryPage } from './history-page';
import { microChartRoots } from './ibkr-contracts';

/**
 * The symbol under which IBKR has the minutes of a contract: a dated future needs both digits of its year, which its id
 * tells.
 */
export function ibkrMinuteSymbol(contract: Contract): string | undefined {
  const { secType, name, id, chartDataOnly, conId } = contract;
  if (secType === 'STK') return name;
  const [, root, letter, year] = /^([A-Z]{2,3})([FGHJKMNQUVXZ])(\d{1,2})$/.exec(name) ?? [];
  if (!root || !['NQ', 'MNQ', ...microChartRoots].includes(root)) return undefined;
  if (year.length === 2 || (chartDataOnly && conId !== undefined)) return name;
  const [, dated, digits] = /\.([FGHJKMNQUVXZ])(\d{2})$/.exec(id) ?? [];
  return dated === letter && digits.endsWith(year) ? root + letter + digits : undefined;
}

/** Reads the minutes of a live market's contract from IBKR's history; nothing when it has none of it. */
export function readIbkrMinutes(
  { contract, equityExtendedHours: extended }: LiveMarketState,
  { start, end }: Span,
  signal: AbortSignal,
  options: HistoryPageOptions,
): Promise<readonly Bar[]> | undefined {
  const symbol = contract && ibkrMinuteSymbol(contract);
  if (!symbol) return undefined;
  const request = {
    symbol,
    frame: '1m',
    before: end,
    from: start,
    source: 'replay',
    signal,
    extended,
  } as const;
  return readIbkrHistoryPage(request, options).then(page => {
    const isOther = page.contract !== undefined && page.contract !== symbol;
    const isOtherId = contract.conId !== undefined && page.conId !== contract.conId;
    return isOther || isOtherId ? [] : page.bars;
  });
}
