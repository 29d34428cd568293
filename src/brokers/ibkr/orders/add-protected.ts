import { isConId } from '../../../feeds/relays/ibkr-contracts';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { type ActionResult, accepted, refused } from '../../../trading/action-result';
import { isPositive } from '../../../trading/risk/limits/limits';
import type { Active, ProtectedAddPlan } from '../../venue/types';
import { ibkrProtectedAddCapability, ibkrProtectedAddLevelsValid } from '../account/readiness';
import { runEntry } from '../core';
import type { IbkrRelaySnapshot } from '../snapshot';
import type { IbkrCore, Instrument, Target } from '../types';
import { checkIbkrOrder } from './check';
import { isCount, nativeIbkrBracketIds, post, printable } from './post';
import { exitsLabel, isOnGrid } from './tranches';

const positionChanged = 'La position ou ses protections ont changé. Rouvre l’ajout protégé.';
const uncertain =
  'Résultat de l’ajout protégé incertain. Vérifie la position et les ordres dans TWS avant de réessayer.';

const isOneSided = ({ stop, target }: ProtectedAddPlan) => stop === null || target === null;

function planError({ symbol, conId, exchange }: Instrument, plan: ProtectedAddPlan, isWanted: boolean) {
  const { positionQuantity, entryPrice, stop, target, reference, side, type, price, rebase } = plan;
  const direction = Math.sign(positionQuantity);
  const isValid =
    isWanted &&
    Boolean(symbol && exchange && isConId(conId)) &&
    isCount(Math.abs(positionQuantity)) &&
    side === (direction > 0 ? 'BUY' : 'SELL') &&
    isPositive(entryPrice) &&
    ibkrProtectedAddLevelsValid(stop, target, reference, direction);
  if (!isValid) return 'Le compte, la position ou les niveaux ont changé. Vérifie l’ajout protégé.';
  if (
    type === 'LMT' &&
    (rebase || !isOnGrid(price) || !ibkrProtectedAddLevelsValid(stop, target, price, direction))
  )
    return 'Le prix limite doit respecter le tick, le TP et le SL existants.';
  return undefined;
}

function relayError(
  snapshot: IbkrRelaySnapshot,
  account: string,
  plan: ProtectedAddPlan,
): string | undefined {
  const isLimit = plan.type === 'LMT';
  const isCompatible =
    ibkrProtectedAddCapability(snapshot, account) === (plan.rebase || isLimit ? 'rebase' : 'paper-legacy') &&
    (!isOneSided(plan) || snapshot.protectedAddSingleLeg === true) &&
    (!isLimit || snapshot.protectedLimitAdd === true);
  if (isCompatible) return undefined;
  if (isLimit) return 'L’ordre limite protégé exige le bon mode de compte et un relais IBKR à jour.';
  return plan.rebase
    ? 'L’ajout protégé avec recalcul exige le bon mode de compte et un relais IBKR à jour.'
    : 'Le mode de compte ou la capacité du relais IBKR a changé. Rouvre l’ajout protégé.';
}

function isAsPlanned(snapshot: IbkrRelaySnapshot, account: string, conId: number, plan: ProtectedAddPlan) {
  const isOwn = (row: { account: string; conId: number }) => row.account === account && row.conId === conId;
  const covered = snapshot.protectedPositions?.find(isOwn);
  return (
    !snapshot.protectedAddAdjustments?.some(
      row => isOwn(row) && ['pending', 'adjusting'].includes(row.state),
    ) &&
    covered?.quantity === plan.positionQuantity &&
    covered.entryPrice === plan.entryPrice &&
    covered.stop === plan.stop &&
    covered.target === plan.target
  );
}

function successText(id: number, symbol: string, plan: ProtectedAddPlan): string {
  if (plan.type === 'LMT')
    return `Ordre limite protégé de 1 contrat transmis · #${id} · ${symbol} · ${printable(plan.price)} · Protection à l’exécution · ${exitsLabel(plan)} aux prix actuels.`;
  const levels = plan.rebase
    ? 'Recalcul TP/SL après confirmation TWS.'
    : 'TP/SL aux prix actuels · Confirmation TWS en attente.';
  return `Ajout protégé de 1 contrat transmis · #${id} · ${symbol} · ${levels}`;
}

/** Adds one contract to a position that the relay protects; the relay then covers the larger position. */
export async function addProtected(
  core: IbkrCore,
  { account, instrument }: Target,
  plan: ProtectedAddPlan,
  active: Active,
): Promise<ActionResult> {
  const invalid = account ? planError(instrument, plan, active()) : 'Sélectionne le compte IBKR à renforcer.';
  if (invalid) return refused(invalid);
  const { conId, exchange, symbol } = instrument;
  const { type, price, rebase, ...position } = plan;
  return runEntry(core, account, active, async turn => {
    await core.services.profiles.load(ibkrKey(account));
    const snapshot = await core.accounts.syncSnapshot(account, symbol);
    const unfit = relayError(snapshot, account, plan);
    if (unfit) return refused(unfit);
    if (!turn.active() || !isAsPlanned(snapshot, account, conId, plan)) return refused(positionChanged);
    const body = {
      account,
      conId,
      exchange,
      side: plan.side,
      type,
      quantity: 1,
      price: type === 'LMT' ? price : null,
    };
    const { revision, reduceOnly } = checkIbkrOrder(core, turn, body, { context: symbol });
    if (revision === undefined || reduceOnly) return refused(positionChanged);
    const request = {
      ...body,
      ...position,
      action: 'add-protected',
      revision,
      ticket: crypto.randomUUID(),
      rebase: rebase || undefined,
    };
    const { id } = await post(core, request, uncertain, reply => {
      const ids = nativeIbkrBracketIds([reply.ids], [isOneSided(plan) ? 2 : 3]);
      return ids !== undefined && ids[0] === reply.id;
    });
    return accepted(successText(id, symbol, plan), { orderId: id });
  });
}
