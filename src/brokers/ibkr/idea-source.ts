import type { MarketState } from '../../feeds/types';
import { type Inventory, inventory, isFlat, isUnverified } from '../../ideas/accounts/inventory';
import {
  type IdeaSource,
  ideaCap,
  notes,
  ownCap,
  scopeError,
  smallest,
  unavailable,
  unlisted,
} from '../../ideas/accounts/source';
import { ibkrAccountId, ibkrKey } from '../../trading/accounts/account-key';
import { limitedIdeaCushion } from '../../trading/desk/idea-cushion';
import { toRelaySide } from '../../trading/sides';
import {
  closeHeld,
  enterFlat,
  heldAtRelay,
  isQuoted,
  type RelayIdeaNeeds,
  relayHoldings,
} from '../venue/idea-routes';
import { modeLabel } from '../venue/scope';
import { holdingsOf } from './account/holdings';
import { judgedMetrics } from './account/metrics';
import { ibkrAccountValues } from './account/values';
import { targetOf } from './broker';
import { direct } from './orders/direct';
import { manageIbkrAccount } from './orders/manage';
import { ideaMargin } from './orders/margin';
import { type IbkrRelaySnapshot, isListed, relayFuture } from './snapshot';
import type { DirectOrder, IbkrCore } from './types';

const noFuture = 'Échéance IBKR du graphique indisponible.';
const sideOf = (side: number) => (side > 0 ? 'BUY' : 'SELL');

/** An account's money in dollars. */
function funds(core: IbkrCore, id: string, now: number) {
  const { accounts, services } = core;
  const snapshot = accounts.snapshot();
  const { balance, availableFunds, cushion, usdRate } = ibkrAccountValues(snapshot, id, now);
  const inDollars = (amount: number | undefined) => (usdRate! > 0 ? smallest(amount! / usdRate!) : undefined);
  const [equity, availableMargin, liquidity] = [balance, availableFunds, cushion?.value].map(inDollars);
  const risk = services.profiles.live(ibkrKey(id), judgedMetrics(core, id, now));
  const room = limitedIdeaCushion(smallest(availableMargin, liquidity), risk);
  return { equity, availableMargin, liquidity, risk, cushion: room };
}

/** The exposure in futures. A row that may be a future or not makes it unknown. */
function futuresInventory(
  snapshot: IbkrRelaySnapshot,
  id: string,
  state: MarketState | undefined,
  now: number,
): Inventory & { inventoryComplete?: boolean } {
  const chartId = relayFuture(snapshot, state?.contract?.name ?? '', now)?.conId;
  const { positions, orders } = holdingsOf(snapshot, id);
  type Row = { secType?: string; conId: number };
  const isFuture = ({ secType, conId }: Row) => secType === 'FUT' || conId === chartId;
  const isUnnamed = (row: Row) => !isFuture(row) && ['', 'UNKNOWN'].includes(row.secType?.trim() ?? '');
  const working = orders.filter(({ preview, remaining, quantity }) => !preview && (remaining ?? quantity));
  if ([...positions, ...working].some(isUnnamed)) return { inventoryComplete: false };
  const isRead = snapshot.positionsReady && snapshot.ordersReady;
  const rows = isRead ? relayHoldings(positions.filter(isFuture), working.filter(isFuture)) : undefined;
  return inventory(rows, chartId, state, now);
}

/** The IBKR accounts behind the ideas. */
export function ibkrIdeaSource(core: IbkrCore, needs: RelayIdeaNeeds): IdeaSource {
  const { accounts } = core;
  const { profiles } = needs;
  const held = () => heldAtRelay(needs.context());

  return {
    held,
    scope(state) {
      const key = needs.chartAccount()!;
      const id = ibkrAccountId(key);
      const snapshot = accounts.snapshot();
      const scope = needs.context()?.scope;
      const { equity, availableMargin, cushion, risk } = funds(core, id, Date.now());
      return {
        state,
        key: `${key}:${snapshot?.mode}:${scope?.contract.conId}`,
        label: `IBKR ${modeLabel(snapshot?.mode)} · ${id}`,
        provider: 'ibkr',
        propFirm: false,
        needsMargin: true,
        equity,
        cushion: availableMargin === undefined ? undefined : cushion,
        contracts: ideaCap(profiles.profile(key)),
        ...scopeError(
          ['blocked', accounts.tradeMessage(id)],
          ['blocked', !held() && noFuture],
          [
            'blocked',
            !snapshot?.ideaBrackets &&
              'Redémarre le relais IBKR fourni avec cette version pour envoyer le TP et le SL avec l’entrée.',
          ],
          ['occupied', !isFlat(held()) && 'Cette échéance a déjà une position ou un ordre IBKR.'],
          ['blocked', risk.reason],
        ),
      };
    },
    strategy({ contract }) {
      const key = needs.chartAccount()!;
      const { scope, canSend } = needs.context() ?? {};
      return {
        accountId: key,
        instrumentId: scope?.contract.conId,
        label: `IBKR · ${ibkrAccountId(key)} · ${contract?.name}`,
        permitted: Boolean(canSend && scope?.state.feedReady && profiles.profile(key).ready),
      };
    },
    sizing(key, state, now) {
      const listed = needs.listed(key);
      if (!listed) return unlisted(key);
      const id = ibkrAccountId(key);
      const snapshot = accounts.snapshot();
      if (!snapshot || !isListed(snapshot, id))
        return unavailable(key, listed.label, 'Relais IBKR ou compte sélectionné hors ligne.');
      const { equity, availableMargin, liquidity, cushion, risk } = funds(core, id, now);
      const exposure = futuresInventory(snapshot, id, state, now);
      const profile = profiles.profile(key);
      const objection =
        (!listed.available && (accounts.tradeMessage(id) || 'Compte IBKR non disponible pour le trading.')) ||
        (!profile.ready && 'Réglages de risque IBKR en cours de synchronisation.') ||
        (!(equity! > 0) && 'Équité IBKR en USD absente, périmée ou conversion indisponible.');
      return {
        key,
        label: listed.label,
        provider: 'ibkr',
        propFirm: false,
        equity,
        availableMargin,
        cushion,
        ...exposure,
        contracts: ownCap(profile),
        eligible: !objection,
        error: objection || risk.reason || '',
        ...notes(
          'La marge initiale exacte exige un aperçu IBKR pour ce compte et cette quantité.',
          availableMargin === undefined && 'Fonds disponibles IBKR en USD absents ou périmés.',
          liquidity === undefined &&
            'Coussin de maintenance futures non confirmé ; seuls les fonds disponibles connus sont utilisés.',
          exposure.existingQuantity === undefined && 'Positions et ordres du compte à synchroniser.',
          exposure.inventoryComplete === false &&
            'Nature d’un instrument IBKR non identifiée : exposition futures conditionnelle, aucun zéro de position n’est supposé.',
          isUnverified(exposure) &&
            'Risque des positions ou ordres existants non entièrement couvert par des stops vérifiables.',
        ),
      };
    },
    async sendBracket(_scope, { side, type, quantity, entry, stop, target }, still) {
      const scope = needs.context()?.scope;
      if (!scope) return needs.refuse(noFuture);
      const order: DirectOrder = {
        side: sideOf(side),
        quantity,
        exits: { stop, target },
        ...(type === 'market' ? { type: 'MKT', price: null } : { type: 'LMT', price: entry }),
      };
      return enterFlat(needs, scope, still, active => direct(core, targetOf(scope), order, active, 'open'));
    },
    sendStrategyOrder(_scope, { side, quantity, close }, _time, still) {
      const scope = needs.context()?.scope;
      const isReady = scope && (close || (isQuoted(scope) && !needs.busy()));
      if (!isReady) return needs.refuse('Cotation IBKR du graphique indisponible ou action en cours.');
      if (close)
        return closeHeld(needs, scope, still, active =>
          manageIbkrAccount(core, 'flat', targetOf(scope), active),
        );
      const order: DirectOrder = { side: toRelaySide(side), quantity, type: 'MKT', price: null };
      return enterFlat(needs, scope, still, active => direct(core, targetOf(scope), order, active, 'open'));
    },
    async margin(_scope, { side, entry }, quantity, still) {
      const scope = needs.context()?.scope;
      if (!scope) return { error: noFuture };
      return ideaMargin(core, targetOf(scope), { side: sideOf(side), price: entry, quantity }, still);
    },
  };
}
