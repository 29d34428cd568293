import { refused } from '../../../trading/action-result';
import { Halt, type Turn } from '../../lane/turn';
import { pendingIbkrOrder, type RelayOrder } from '../snapshot';
import type { IbkrCore, Target } from '../types';
import { delays, readUntil } from './read-until';

/** An order that was just placed or changed, with what its row must come to show. */
export type ExpectedOrder = Pick<RelayOrder, 'id'> &
  Partial<Pick<RelayOrder, 'displayPrice' | 'quantity' | 'side' | 'type' | 'protection'>>;

const wantsOutsideHours = (row: RelayOrder) => row.type === 'STP' && row.outsideRthRequested === true;

function problemOf(row: RelayOrder): string | undefined {
  const hasEnded = !pendingIbkrOrder(row) && row.status !== 'Filled';
  return row.amendError || row.orderError || (hasEnded ? `Ordre #${row.id} · ${row.status}` : undefined);
}

function restrictionOf(row: RelayOrder): string | undefined {
  const held = row.whyHeld?.trim();
  const detail =
    row.orderWarning ||
    (held && `Retenu par TWS · ${held}`) ||
    (wantsOutsideHours(row) &&
      row.outsideRth === false &&
      'TWS indique que le déclenchement hors séance régulière est désactivé.');
  const kind = row.type === 'STP' ? 'Stop Market' : row.type === 'LMT' && row.protection ? 'TP' : 'Ordre';
  return detail ? `${kind} #${row.id} · ${detail}` : undefined;
}

const isAsExpected = (row: RelayOrder | undefined, expected: ExpectedOrder) =>
  row !== undefined &&
  ['Submitted', 'PreSubmitted', 'Filled'].includes(row.status) &&
  (row.pendingAmend ?? null) === null &&
  (!wantsOutsideHours(row) || row.outsideRth === true) &&
  Object.entries(expected).every(
    ([name, value]) => value === undefined || row[name as keyof RelayOrder] === value,
  );

/**
 * Reads until TWS shows the orders as expected; false when it takes longer, or an exit wants the account. It fails
 * with what TWS objects to.
 */
export async function confirmProtectionUpdate(
  core: IbkrCore,
  turn: Turn,
  { account, instrument: { conId, symbol } }: Target,
  expected: readonly ExpectedOrder[],
): Promise<boolean> {
  const reads = readUntil(core, { account, symbol }, delays.confirmation, ({ orders = [] }) => {
    const own = orders.filter(
      row => row.account === account && row.conId === conId && row.owned && !row.preview,
    );
    const rows = expected.map(({ id }) => own.find(row => row.id === id));
    const problem = rows.map(row => row && problemOf(row)).find(Boolean);
    if (problem) throw new Halt(refused(problem, { completed: true }));
    const restriction = rows.map(row => row && restrictionOf(row)).find(Boolean);
    // The order stands, though not as the trader may think.
    if (restriction)
      throw new Halt({ outcome: 'unknown', text: restriction, technical: true, completed: true });
    if (expected.every((order, index) => isAsExpected(rows[index], order))) return true;
    return turn.active() ? undefined : false;
  });
  // The relay has taken the change: a read that fails only leaves it unconfirmed.
  return reads.then(Boolean, error => (error instanceof Halt ? Promise.reject(error) : false));
}
