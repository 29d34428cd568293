/*
 * Turns what is known of the Rithmic accounts into the figures that ideas are sized with, and
 * sends the orders that come of them. The amounts are worked out in funds, which scope and sizing
 * both call, so the two agree on balance and cushion. sizing takes the account it is given, while
 * the other methods go by the chart's account or the current context. Entries leave through
 * enterFlat and a strategy's close through closeHeld, both with a check that is handed on to the
 * sending function.
 */
import { bracketTerms } from '../../../ideas/accounts/bracket';
import { inventory, isFlat, isUnverified } from '../../../ideas/accounts/inventory';
import {
  type IdeaSource,
  ideaCap,
  notes,
  ownCap,
  scopeError,
  smallest,
  unavailable,
  unlisted,
} from '../../../ideas/accounts/source';
import type { AccountKey } from '../../../trading/accounts/account-key';
import { limitedIdeaCushion } from '../../../trading/desk/idea-cushion';
import { isPropFirmAccount } from '../../../trading/risk/prop-firm-account';
import { toRelaySide } from '../../../trading/sides';
import {
  closeHeld,
  enterFlat,
  heldAtRelay,
  isQuoted,
  type RelayIdeaNeeds,
  relayHoldings,
} from '../../venue/idea-routes';
import { type RithmicOrderRequest, rithmicExpiry } from '../rows';
import type { RithmicCore } from './core';
import { transmitRithmicOrder } from './entries';
import { manageRithmicAccount } from './management';
import { rithmicRiskMetrics } from './metrics';

const syncing = 'Compte Rithmic en cours de synchronisation.';
const oneAccountOnly = 'Sélectionne un compte Rithmic individuel pour envoyer ce bracket.';

/** An account's money in dollars. Buying power is never taken for the drawdown of a prop firm. */
function funds({ state, profiles }: RithmicCore, key: AccountKey) {
  const account = state.account(key);
  const propFirm = isPropFirmAccount(account, { provider: 'rithmic' });
  const isUsd = account?.currency === 'USD';
  // For another currency, or before the first read, these four stay undefined: no foreign amount
  // may pass for dollars.
  const { balance, minimum, buyingPower, open } = (isUsd && state.read(key)?.balances) || {};
  // A balance of 52,000 over a minimum of 50,000 gives a distance of 2,000. A prop firm account
  // whose minimum isn't above 0 gets no floor, or its whole balance would count as money that it
  // may lose.
  const floor = !propFirm || minimum! > 0 ? smallest(balance! - minimum!) : undefined;
  const risk = profiles.live(key, rithmicRiskMetrics(state, key));
  const cushion = limitedIdeaCushion(smallest(floor, propFirm ? undefined : buyingPower), risk);
  return { propFirm, isUsd, balance, buyingPower, open, floor, risk, cushion };
}

/** The Rithmic accounts behind the ideas. */
export function rithmicIdeaSource(core: RithmicCore, needs: RelayIdeaNeeds): IdeaSource {
  const { profiles } = needs;
  const held = () => heldAtRelay(needs.context());

  return {
    held,
    scope(state) {
      const key = needs.chartAccount()!;
      const account = core.state.account(key);
      if (!account) return undefined;
      const { propFirm, balance, cushion, risk } = funds(core, key);
      return {
        state,
        key: `${key}:${state.contract?.id}`,
        label: account.label,
        provider: 'rithmic',
        propFirm,
        equity: balance,
        cushion,
        contracts: ideaCap(profiles.profile(key)),
        ...scopeError(
          ['blocked', needs.grouped() && oneAccountOnly],
          ['blocked', !held() && syncing],
          ['occupied', !isFlat(held()) && 'Cette échéance a déjà une position ou un ordre Rithmic.'],
          ['blocked', risk.reason],
          ['busy', needs.busy() && syncing],
        ),
      };
    },
    strategy({ contract }) {
      const key = needs.chartAccount()!;
      // Without a context both are undefined: the instrument is then missing and permitted comes
      // out false.
      const { scope, canSend } = needs.context() ?? {};
      return {
        accountId: key,
        instrumentId: scope?.contract.conId,
        label: `${core.state.account(key)?.label ?? 'Rithmic'} · ${contract?.name}`,
        permitted: Boolean(
          canSend && scope?.state.feedReady && profiles.profile(key).ready && !needs.grouped(),
        ),
      };
    },
    sizing(key, state, now) {
      const listed = needs.listed(key);
      if (!listed) return unlisted(key);
      const snapshot = core.state.read(key);
      // A failed or outdated read stops here, before any amount is taken from it. The read's own
      // error is told if it has one, otherwise that the account is still syncing.
      if (!snapshot || snapshot.error || !core.state.ready(key))
        return unavailable(key, listed.label, snapshot?.error ?? syncing);
      const { propFirm, isUsd, balance, buyingPower, open, floor, risk, cushion } = funds(core, key);
      // Whether the balance includes open profit isn't known, so a position or an open amount
      // other than 0 leaves the equity undefined and makes the account ineligible below.
      const isOpen = snapshot.positions.length > 0 || Boolean(open);
      const rows = relayHoldings(snapshot.positions, snapshot.orders);
      const exposure = inventory(rows, rithmicExpiry(state?.contract?.name), state, now);
      const profile = profiles.profile(key);
      // The first check that fails gives the text, so the currency is told before the profile, the
      // open position and the balance. The last check is a negated comparison because an undefined
      // or NaN balance must fail it too, and balance <= 0 would let both through.
      const objection =
        (!isUsd && 'Conversion USD du compte Rithmic indisponible.') ||
        (!profile.ready && 'Réglages de risque Rithmic en cours de synchronisation.') ||
        (isOpen && 'Équité nette Rithmic avec position ouverte non confirmée.') ||
        (!(balance! > 0) && 'Solde Rithmic absent ou invalide.');
      // Only an objection makes the account ineligible. A reason from the risk limits is shown as
      // the error when there is no objection, and leaves eligible as it is.
      return {
        key,
        label: listed.label,
        provider: 'rithmic',
        propFirm,
        cushion,
        ...exposure,
        equity: isOpen ? undefined : balance,
        accountBalance: balance,
        availableMargin: buyingPower,
        contracts: ownCap(profile),
        eligible: !objection,
        error: objection || risk.reason || '',
        ...notes(
          'Solde Rithmic communiqué par le relais ; l’inclusion du PnL ouvert dans l’équité n’est pas présumée.',
          propFirm
            ? 'Marge initiale non requise · prop firm identifiée. Le pouvoir d’achat n’est pas utilisé comme drawdown.'
            : 'Pouvoir d’achat et marge initiale par contrat sont distincts ; coût de marge initiale non confirmé.',
          isOpen &&
            'Une position est ouverte : équité nette Rithmic non confirmée, aucun PnL n’est ajouté arbitrairement au solde.',
          floor === undefined && 'Distance au solde minimum Rithmic indisponible.',
          !propFirm && buyingPower === undefined && 'Pouvoir d’achat disponible Rithmic indisponible.',
          isUnverified(exposure) && 'Risque des positions ou ordres existants non vérifié.',
        ),
      };
    },
    async sendBracket({ state }, bracket, still) {
      const scope = needs.context()?.scope;
      if (!scope || needs.grouped()) return needs.refuse(scope ? oneAccountOnly : syncing);
      // Target and stop go out as distances in ticks, which takes the contract's tick size; only
      // the entry keeps a price.
      const { order, targetTicks, stopTicks } = bracketTerms(bracket, state.contract!.tickSize);
      const request: RithmicOrderRequest = {
        symbol: scope.contract.symbol,
        side: toRelaySide(order.side),
        quantity: order.quantity,
        type: order.type === 'market' ? 'MARKET' : 'LIMIT',
        price: order.limit,
        targetTicks,
        stopTicks,
      };
      // This is a function and not a value because accounts may be grouped after the check above:
      // each call looks again.
      const applies = () => !needs.grouped() && still();
      return enterFlat(needs, scope, applies, active =>
        transmitRithmicOrder(core, scope.key, request, active),
      );
    },
    sendStrategyOrder(_scope, { side, quantity, close }, _time, still) {
      const scope = needs.context()?.scope;
      // An entry needs a quote, but a close goes on without one, so that a missing quote can't
      // keep a position open.
      if (!scope || !(close || isQuoted(scope)))
        return needs.refuse('Cotation Rithmic ou compte de la stratégie indisponible.');
      const { key, contract } = scope;
      const { symbol } = contract;
      // The side and quantity of the strategy's order play no part in a close: 'flat' is sent with
      // the symbol alone.
      if (close)
        return closeHeld(needs, scope, still, active =>
          manageRithmicAccount(core, key, symbol, 'flat', active, { auto: true }),
        );
      // The quote was good a moment ago, but may no longer be when this is called, so it is asked
      // for again.
      const applies = () => isQuoted(scope) && still();
      const request = { symbol, side: toRelaySide(side), type: 'MARKET', quantity, auto: true } as const;
      return enterFlat(needs, scope, applies, active => transmitRithmicOrder(core, key, request, active));
    },
  };
}
