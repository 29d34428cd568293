import { ibkrRelayOutdated, relayVersions } from '../../../feeds/relays/relay-versions';
import { ibkrProtectionPrice } from '../../venue/quotes';
import type { BrokerChartContext, ProtectedAddPlan, RelayEntry } from '../../venue/types';
import { ibkrProtectedAddCapability, ibkrProtectedAddLevelsValid } from '../account/readiness';
import type { IbkrRelaySnapshot } from '../snapshot';

/** As much of an order as tells whether it adds to a position. */
export type AddEntry = Pick<RelayEntry, 'side' | 'type' | 'quantity'> & { price?: number | null };

/** Why a contract can't be added; `update` says that a newer relay could. */
export interface AddRefusal {
  error: string;
  update?: boolean;
}

type Context = BrokerChartContext | undefined;

function rowsOf<Row extends { account: string; conId: number }>(
  context: Context,
  rows: Row[] | undefined,
): Row[] {
  if (!context?.position?.quantity || context.equity) return [];
  return rows?.filter(row => row.account === context.id && row.conId === context.scope?.contract.conId) ?? [];
}

/** The relay's word that its protections cover exactly this position. */
export const ibkrProtectedAddCoverage = (context: Context) =>
  rowsOf(context, context?.snapshot?.protectedPositions).find(
    row => row.quantity === context?.position?.quantity && row.entryPrice === context.position.entryPrice,
  );

/** The recalculation of TP and SL after an add, while it runs or is about the present size. */
export const ibkrProtectedAddAdjustment = (context: Context) =>
  rowsOf(context, context?.snapshot?.protectedAddAdjustments).find(
    row => row.state !== 'confirmed' || Math.abs(row.quantity) === Math.abs(context!.position!.quantity),
  );

/** A market or limit order in the direction of the position. */
export const addsTo = (quantity: number | undefined, { side, type }: AddEntry): boolean =>
  (type === 'MKT' || type === 'LMT') && (side === 'BUY' ? quantity! > 0 : quantity! < 0);

/** Nothing unless the order adds to a protected IBKR position: that goes one contract at a time. */
export function ibkrProtectedAddRoute(context: Context, entry: AddEntry): { error?: string } | undefined {
  if (context?.provider !== 'IBKR' || context.equity || !addsTo(context.position?.quantity, entry))
    return undefined;
  if (!context.orders.some(({ protection }) => protection) && !ibkrProtectedAddCoverage(context))
    return undefined;
  if (entry.quantity === 1) return {};
  return {
    error:
      entry.type === 'LMT'
        ? 'Avec une protection active, passe des ordres limite de 1 contrat chacun.'
        : 'Avec une protection active, ajoute un contrat à la fois au marché.',
  };
}

const isOld = (snapshot: IbkrRelaySnapshot | undefined) =>
  ibkrRelayOutdated(snapshot?.relayVersion, relayVersions.protectedAdd);

function missingCapability({ snapshot, id }: BrokerChartContext, isLimit: boolean): string | undefined {
  const capability = ibkrProtectedAddCapability(snapshot, id);
  if (isLimit && (capability !== 'rebase' || !snapshot?.protectedLimitAdd))
    return 'Les ordres limite protégés requièrent la mise à jour du relais IBKR. Consulte Comptes IBKR.';
  if (capability) return undefined;
  return isOld(snapshot)
    ? 'L’ajout protégé nécessite un relais IBKR plus récent. Consulte l’état de la mise à jour dans Comptes IBKR.'
    : 'Le relais IBKR n’a pas confirmé la disponibilité de l’ajout protégé.';
}

function lacksSingleLeg(context: BrokerChartContext): boolean {
  const { snapshot, orders } = context;
  if (snapshot?.protectedAddSingleLeg) return false;
  const coverage = ibkrProtectedAddCoverage(context);
  if (coverage) return coverage.stop === null || coverage.target === null;
  return orders.length === 1 && Boolean(orders[0].protection) && isOld(snapshot);
}

/** Plans one more contract, at market unless `entry` is a limit. */
export function ibkrProtectedAddPlan(
  context: Context,
  chart: { paused: boolean; grouped: boolean },
  entry?: AddEntry,
): (ProtectedAddPlan & { error?: undefined; update?: undefined }) | AddRefusal {
  if (chart.paused) return { error: 'Reviens au graphique actuel pour renforcer la position.' };
  if (!context?.canSend || chart.grouped) return { error: 'Attends la synchronisation de ton compte IBKR.' };
  const isLimit = entry?.type === 'LMT';
  const missing = missingCapability(context, isLimit);
  if (missing) return { error: missing, update: true };
  const adjustment = ibkrProtectedAddAdjustment(context);
  if (adjustment?.state === 'pending' || adjustment?.state === 'adjusting')
    return { error: 'Attends la confirmation du nouveau TP et du nouveau SL par TWS.' };
  if (lacksSingleLeg(context))
    return {
      error: 'L’ajout avec un seul TP ou SL requiert la mise à jour du relais. Consulte Comptes IBKR.',
      update: true,
    };
  const coverage = ibkrProtectedAddCoverage(context);
  if (!coverage)
    return {
      error:
        adjustment?.message ||
        'TWS doit confirmer des protections du relais couvrant toute la position. Vérifie leur quantité et les autres ordres de cette échéance.',
    };
  if (!isLimit && coverage.workingLimits)
    return { error: 'Le recalcul au marché est en attente de la fin des ordres limite protégés.' };

  const { quantity, entryPrice, stop, target } = coverage;
  const isBetween = (price: number) => ibkrProtectedAddLevelsValid(stop, target, price, Math.sign(quantity));
  const reference = ibkrProtectionPrice(context) ?? Number.NaN;
  if (!isBetween(reference))
    return {
      error:
        stop !== null && target !== null
          ? 'Le cours IBKR doit se trouver entre le TP et le SL.'
          : 'Une cotation récente du bon côté du niveau de protection IBKR est requise.',
    };
  const side = quantity > 0 ? 'BUY' : 'SELL';
  const plan = { positionQuantity: quantity, entryPrice, stop, target, reference, side } as const;
  if (!isLimit)
    return {
      ...plan,
      type: 'MKT',
      rebase: ibkrProtectedAddCapability(context.snapshot, context.id) === 'rebase',
    };
  const price = entry.price ?? Number.NaN;
  return Number.isInteger(price * 4) && isBetween(price)
    ? { ...plan, type: 'LMT', price, rebase: false }
    : { error: 'Place le prix limite du côté valide du TP et du SL existants, au tick près.' };
}
