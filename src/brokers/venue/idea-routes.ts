import { clockAhead } from '../../feeds/market-clock';
import type { FlatEntries } from '../../ideas/accounts/flat-entry';
import { type Holdings, isFlat } from '../../ideas/accounts/inventory';
import type { AccountKey } from '../../trading/accounts/account-key';
import type { ActionResult } from '../../trading/action-result';
import { maxAge } from '../../trading/freshness';
import type { Operation } from '../../trading/groups/operations';
import type { GroupedAccount } from '../../trading/groups/types';
import type { RiskProfiles } from '../../trading/risk/limits/profiles';
import { fromRelaySide } from '../../trading/sides';
import type { Active, BrokerChartContext, RelayScope, VenueOrder, VenuePosition } from './types';

/** What the accounts of a relay need of the panel to serve ideas and strategy. */
export interface RelayIdeaNeeds {
  chartAccount(): AccountKey | undefined;
  context(): BrokerChartContext | undefined;
  listed(key: AccountKey): GroupedAccount | undefined;
  profiles: Pick<RiskProfiles, 'profile' | 'live'>;
  grouped(): boolean;
  /** An operation of a relay's account is under way. */
  busy(): boolean;
  /** Runs an operation as the only one of the page, and shows its result. */
  run(kind: 'entry' | 'exit', work: Operation): Promise<ActionResult>;
  /** Shows a refusal and gives it back. */
  refuse(text: string): ActionResult;
  entries: FlatEntries;
}

type Send = (active: Active) => Promise<ActionResult>;

const stopTypes: readonly string[] = ['STP', 'STP LMT', 'TRAIL'];
const contractKey = ({ key, contract }: RelayScope) => `${key}:${contract.conId}`;

/** The rows of a relay as the ideas count them. */
export const relayHoldings = (
  positions: readonly VenuePosition[],
  orders: readonly VenueOrder[],
): Holdings => ({
  positions: positions.map(({ conId, quantity, entryPrice, average }) => ({
    contractId: conId,
    quantity,
    average: entryPrice ?? average,
  })),
  orders: orders.map(({ conId, remaining, quantity, side, type, displayPrice }) => ({
    contractId: conId,
    quantity: remaining ?? quantity,
    side: fromRelaySide(side),
    stopPrice: stopTypes.includes(type) ? displayPrice : undefined,
  })),
});

/** What the chart's account holds in the shown contract; nothing while its lists aren't known. */
export const heldAtRelay = (context: BrokerChartContext | undefined): Holdings | undefined =>
  context?.scope && context.canSend
    ? relayHoldings(context.position ? [context.position] : [], context.orders)
    : undefined;

/** Whether the chart has a price that an automatic order may rest on. */
export const isQuoted = ({ state }: RelayScope, now = Date.now()): boolean =>
  Math.abs(now - clockAhead(state, now) - (state.last?.time ?? 0)) <= maxAge.price;

/** Sends an entry unless something is open or on its way in the contract. */
export function enterFlat(needs: RelayIdeaNeeds, scope: RelayScope, still: Active, send: Send) {
  return needs.run('entry', wanted =>
    needs.entries.enter({
      key: contractKey(scope),
      send,
      isFlat: () => isFlat(heldAtRelay(needs.context())),
      still: () => wanted() && still(),
    }),
  );
}

/** Sends the close of a strategy's position. */
export function closeHeld(needs: RelayIdeaNeeds, scope: RelayScope, still: Active, send: Send) {
  return needs.run('exit', async wanted => {
    const result = await send(() => wanted() && still());
    if (result.outcome === 'accepted') await needs.entries.closed(contractKey(scope));
    return result;
  });
}
