/*
 * Builds a desk in memory for tests. The real IBKR broker derives the context from a replaceable
 * snapshot, while the operations in `sent` are mocks that accept and record their calls. `change`,
 * `moveTo` and `hold` replace parts of the snapshot, and the next `context()` is made from the
 * result. What operations return or report gathers in `seen.results`, in order.
 */
import { vi } from 'vitest';
import type { LiveMarketState } from '../../feeds/types';
import { leadIndexMonth } from '../../market-time/time/lead-month';
import { type ActionResult, accepted } from '../../trading/action-result';
import type { ChartDraft } from '../../trading/chart-orders/types';
import { type IbkrViews, ibkrBroker } from '../ibkr/broker';
import type { IbkrRelaySnapshot, RelayOrder } from '../ibkr/snapshot';
import type { IbkrCore } from '../ibkr/types';
import type { RelayDesk } from './relay-desk';
import type { VenueOrder } from './types';

/**
 * Orders, positions and the chart's account key all use this id; a row with another one belongs to
 * a different account.
 */
const account = 'DU1';
const future = { conId: 7, symbol: 'MNQH6', secType: 'FUT', exchange: 'CME', currency: 'USD' } as const;

/** A protection of a long position. */
export const exit = (
  id: number,
  type: RelayOrder['type'],
  displayPrice: number,
  more?: Partial<RelayOrder>,
) =>
  ({
    id,
    type,
    displayPrice,
    account,
    conId: 7,
    symbol: 'MNQH6',
    side: 'SELL',
    status: 'Submitted',
    quantity: 2,
    owned: true,
    modifiable: true,
    protection: true,
    ocaGroup: 'A',
    ...more,
  }) as RelayOrder;

/** An IBKR account on an MNQ chart at 21,000, long from 20,990 unless `quantity` is 0. Its broker only takes notes. */
export function openDesk(quantity: number, orders: RelayOrder[] = [], more: Partial<IbkrRelaySnapshot> = {}) {
  const market = { contract: { name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 } } as LiveMarketState;
  // With a quantity of 0 the row stays in the list, entry price included, so a flat account is not
  // an empty list here.
  const positions = (quantity: number) => [
    { account, conId: 7, symbol: 'MNQH6', quantity, entryPrice: 20_990 },
  ];
  // Dated at the call: the quote ages as the clock runs, until `moveTo` writes a new one.
  const quote = (price: number) => ({ conId: 7, price, time: Date.now() });
  // `more` is spread last, so a test can override any of these defaults, also `positions` and
  // `orders`.
  let snapshot: IbkrRelaySnapshot = {
    accounts: [account],
    month: leadIndexMonth(Date.now()),
    contracts: { MNQ: { ...future, expiry: '20260320' } },
    mode: 'paper',
    ordersEnabled: true,
    positionsReady: true,
    orderChanges: true,
    entryBrackets: true,
    multiEntryBrackets: true,
    positionBrackets: true,
    executionQuote: quote(21_000),
    positions: positions(quantity),
    orders,
    ...more,
  };
  // Makes a new object instead of altering the old one, so a snapshot read earlier keeps its
  // values.
  const change = (next: Partial<IbkrRelaySnapshot>) => {
    snapshot = { ...snapshot, ...next };
  };
  const operation = (text: string) =>
    vi.fn(async (..._given: unknown[]): Promise<ActionResult> => accepted(text));
  const sent = {
    place: operation('entré'),
    protect: operation('protégé'),
    cancel: operation('annulé'),
    closeFromDrag: operation('fermé'),
    addProtected: operation('ajouté'),
    setPositionBrackets: operation('paliers'),
    openTicket: vi.fn(),
    move: vi.fn(async (_scope: unknown, { id }: VenueOrder, displayPrice: number): Promise<ActionResult> => {
      // Writes the price back, as later checks read the orders from the snapshot. The other mocks
      // leave the snapshot as it is.
      change({ orders: snapshot.orders?.map(row => (row.id === id ? { ...row, displayPrice } : row)) });
      // `confirmed` lets a series of moves go on to its next step. The plain `accepted` of the
      // other mocks doesn't set it.
      return accepted(`#${id} déplacé`, { confirmed: true });
    }),
  };
  const accounts = {
    snapshot: () => snapshot,
    summary: () => ({ connected: true }),
    canTrade: () => true,
    tradeMessage: () => '',
  };
  const core = { accounts } as unknown as IbkrCore;
  // `sent` is spread last and covers the real operations. Methods it doesn't name are still the
  // real ones, over a core that has nothing but `accounts`.
  const broker = { ...ibkrBroker(core, {} as IbkrViews, () => false), ...sent };
  const seen: { draft?: ChartDraft; results: ActionResult[] } = { results: [] };
  const ask = vi.fn<RelayDesk['ask']>(async () => true);
  const no = () => false;
  const board: Partial<RelayDesk['board']> = {
    stage(draft) {
      seen.draft = draft;
    },
    draft: () => seen.draft,
    dragged: () => undefined,
    say() {},
  };
  const desk: RelayDesk = {
    paused: no,
    grouped: no,
    isLinked: no,
    cancelLinked: no,
    busy: no,
    sendsDirectly: no,
    context: () => broker.context(`ibkr:${account}`, market),
    // Gives the IBKR broker whatever provider is asked for.
    broker: () => broker,
    ibkr: () => broker,
    board: board as RelayDesk['board'],
    closing: { run: close => close() },
    contractCap: () => 5,
    ask,
    // Runs the work at once, with no exclusion between kinds, and the operation stays wanted
    // throughout. Work that throws leaves no result.
    async run(_kind, work) {
      const result = await work(() => true);
      seen.results.push(result);
      return result;
    },
    report: result => void seen.results.push(result),
    breakEvenTicks: () => 0,
    entryProtections: new Map(),
    changed() {},
  };
  return {
    desk,
    market,
    sent,
    seen,
    ask,
    change,
    context: () => desk.context()!,
    moveTo: (price: number) => change({ executionQuote: quote(price) }),
    hold: (quantity: number) => change({ positions: positions(quantity) }),
    /** The first result, once there is one. */
    told: () => vi.waitUntil(() => seen.results[0]),
  };
}
