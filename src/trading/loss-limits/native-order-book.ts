import type { Contract, LiveMarketState } from '../../feeds/types';
import { fieldsOf } from '../../shell/values/records';
import { isAmount } from './mll';
import { askTradePages } from './readings';

/** The names under which a trade page may show a contract: its own, and with the two-digit year of its id. */
export function contractNames({ id, name }: Pick<Contract, 'id' | 'name'>): string[] {
  const expiry = id.split('.').at(-1)!;
  if (!/^[FGHJKMNQUVXZ]\d\d$/i.test(expiry)) return [name];
  return [...new Set([name, name.replace(/[FGHJKMNQUVXZ]\d+$/i, expiry)])];
}

/** The book of the one page that shows one; of several none is believed. */
export function nativeBook(
  answers: readonly unknown[],
  tickSize: number,
  now: number,
): LiveMarketState['nativeOrderBook'] {
  const lists = answers.filter(answer => Array.isArray(answer));
  if (lists.length !== 1) return undefined;
  const rows = lists[0].filter(row => isAmount(fieldsOf(row).price));
  return { observedAt: now, rows: new Map(rows.map(row => [Math.round(row.price / tickSize), row])) };
}

/** Gives the read of the trade page's order book. `market` is the live one, while a ladder wants its book. */
export function createOrderBookPoll(market: () => LiveMarketState | undefined, drawLadder: () => void) {
  let nativeDomPending = false;
  return async function pollNativeOrderBook(): Promise<void> {
    const asked = market();
    const contract = asked?.contract;
    if (nativeDomPending || !contract?.name) return;
    nativeDomPending = true;
    // Without the page the ladder keeps to the depth of the hub.
    const answers = await askTradePages({
      type: 'zirivez-read-dom',
      contracts: contractNames(contract),
    }).catch(() => undefined);
    nativeDomPending = false;
    if (!asked || !answers || market() !== asked) return;
    const before = asked.nativeOrderBook;
    asked.nativeOrderBook = nativeBook(answers, contract.tickSize, Date.now());
    if (before || asked.nativeOrderBook) drawLadder();
  };
}
