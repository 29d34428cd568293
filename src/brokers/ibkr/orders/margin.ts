import { accepted, refused } from '../../../trading/action-result';
import { Halt, type Turn } from '../../lane/turn';
import type { Active } from '../../venue/types';
import { ibkrAccountValues } from '../account/values';
import { ibkrBusy, runChange } from '../core';
import type { IbkrRelaySnapshot, RelayOrder } from '../snapshot';
import type { DirectOrder, IbkrCore, OrderBody, PlainOrder, Target } from '../types';
import { isCount, request } from './post';
import { delays, readUntil } from './read-until';

/** The row in which the relay prices a preview. */
export const previewRow = (
  snapshot: IbkrRelaySnapshot | undefined,
  account: string,
  id: number | undefined,
) => snapshot?.orders?.find(row => row.preview && row.id === id && row.account === account);

/** Whether TWS has priced a preview. */
export const isPriced = (row: RelayOrder | undefined): boolean => row?.status === 'Aperçu reçu';

/** Asks TWS for the margin of an order. Gives the id of the row that will hold it. */
export async function askPreview(
  core: IbkrCore,
  body: OrderBody & { ticket: string },
  uncertainText: string,
) {
  const { id, uncertain } = await request(core, { ...body, action: 'preview' });
  if (uncertain || !isCount(id)) throw new Halt(refused(uncertainText, { technical: true }));
  return id;
}

/** Waits for the price of a preview. Nothing when it doesn't come, or is no longer wanted. */
export async function awaitPreview(
  core: IbkrCore,
  turn: Turn,
  subject: { account: string; symbol?: string },
  id: number,
): Promise<RelayOrder | undefined> {
  const row = await readUntil(core, subject, delays.margin, snapshot => {
    if (!turn.active()) return null;
    const row = previewRow(snapshot, subject.account, id);
    if (row && (row.status.startsWith('Erreur IBKR') || row.status === 'TWS n’a pas fourni la marge'))
      throw new Error(row.status);
    return isPriced(row) ? row : undefined;
  });
  return row ?? undefined;
}

/** Whether the initial margin of an order with exits fits the account's funds; nothing when that can't be asked. */
export async function previewIdeaMargin(
  core: IbkrCore,
  turn: Turn,
  { account, instrument: { conId, exchange, symbol } }: Target,
  order: Omit<DirectOrder, 'type'> & Partial<Pick<DirectOrder, 'type'>>,
): Promise<{ ticket: string; fits: boolean } | undefined> {
  const { accounts } = core;
  const { side, price, quantity, entryBrackets } = order;
  const isOffered = accounts.snapshot()?.[entryBrackets ? 'entryBrackets' : 'ideaBrackets'];
  if (!turn.active() || !accounts.canTrade(account) || !isOffered) return undefined;
  const ticket = crypto.randomUUID();
  // An order without a price can't be previewed as a limit.
  const type = (entryBrackets || !price ? order.type : undefined) ?? 'LMT';
  const body = { account, conId, exchange, side, price, quantity, type, ticket };
  const id = await askPreview(core, body, 'Aperçu de marge IBKR incertain.');
  const row = await awaitPreview(core, turn, { account, symbol }, id);
  if (!turn.active()) return undefined;
  if (!row) throw new Error('TWS n’a pas confirmé l’aperçu de marge.');
  const cost = row.margin?.initialChange;
  const { availableFunds } = ibkrAccountValues(accounts.snapshot(), account, Date.now());
  if (!Number.isFinite(cost) || availableFunds === undefined)
    throw new Error('Marge initiale ou devise de l’aperçu IBKR indisponible.');
  return { ticket, fits: Math.max(0, cost!) <= availableFunds };
}

/** The most contracts, up to the order's own, whose initial margin fits the account's funds. */
export async function ideaMargin(
  core: IbkrCore,
  target: Target,
  order: Pick<PlainOrder, 'side' | 'price' | 'quantity'>,
  active: Active,
): Promise<{ maximum?: number; error?: string }> {
  let maximum: number | undefined;
  const { text } = await runChange(core, target.account, active, async turn => {
    for (let quantity = order.quantity; quantity >= 1; quantity--) {
      const preview = await previewIdeaMargin(core, turn, target, { ...order, quantity });
      if (!preview) break;
      if (!preview.fits) continue;
      maximum = quantity;
      return accepted('Aperçu reçu');
    }
    return refused('Marge initiale IBKR insuffisante pour un contrat.');
  });
  if (maximum) return { maximum };
  return { error: text === ibkrBusy ? 'Une action IBKR est déjà en cours. Relance l’analyse.' : text };
}
