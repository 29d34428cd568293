/*
 * Lets the ideas trade on the simulated account of a running replay. Brackets go through the
 * replay's own order entry, while a strategy's order is checked here and placed as a market order
 * without a price. Both want a flat contract for an entry, and a strategy's order may first need
 * the trader's answer to a bias warning. Results of sends are also told to the host, whether they
 * come at once or after that answer.
 */
import { replayRisk } from '../../replay/account/account-risk';
import { type Entry, replayBiasDecision, replayEntryError } from '../../replay/account/entry-checks';
import { replayBiasOrder } from '../../replay/account/messages';
import { submitReplayOrder } from '../../replay/account/order-entry';
import { closingSide, currentReplayTargetLevels } from '../../replay/account/protection/plan';
import { pendingOrders, positionAt } from '../../replay/account/quote';
import type { AccountHost, TradedReplay } from '../../replay/account/types';
import { type ActionResult, accepted, refused, unsent } from '../../trading/action-result';
import { limitedIdeaCushion } from '../../trading/desk/idea-cushion';
import { replayProfile } from '../../trading/risk/limits/profiles';
import { biasCancellation, biasChanged } from '../../trading/risk/orders/order-block';
import { toRelaySide } from '../../trading/sides';
import { replayNetPnl } from '../../trading/simulated/ledger';
import { placeReplayOrder } from '../../trading/simulated/orders';
import { bracketTerms } from './bracket';
import { nothingHeld } from './inventory';
import { type IdeaSource, ideaCap, notes, notFlat, ownCap, scopeError } from './source';
import type { Still, StrategyOrder } from './types';

/**
 * Has to match the text that `submitReplayOrder` returns, since `sendBracket` recognizes a waiting
 * order by it.
 */
const awaitsReview = 'Ordre en attente de confirmation du biais.';

/**
 * Gathers what `scope` and `sizing` share, so that both judge the account by the same figures.
 */
function readAccount(host: AccountHost, state: TradedReplay) {
  const pnl = replayNetPnl(state);
  const { risk } = replayRisk(host, state, pnl);
  const isPending = pendingOrders(state).length > 0;
  return { pnl, risk, isPending, cushion: limitedIdeaCushion(pnl.equity, risk) };
}

/** Places a strategy's order without a price, so that it fills at the next quote. */
function sendSignal(
  host: AccountHost,
  order: StrategyOrder,
  time: number,
  still: Still,
  approved?: string,
): ActionResult | Promise<ActionResult> {
  const state = host.running();
  if (!state || !still()) return unsent(biasChanged);
  // Holds for exits too: a close is refused while another order waits.
  if (pendingOrders(state).length) return refused('Un ordre Replay est déjà en attente.');
  const { side, quantity, close } = order;
  const price = state.last?.price;
  const position = positionAt(state, { price, time });
  // Only an entry needs a flat contract; a close is meant for the open position.
  if (!close && position.quantity) return refused(notFlat);
  const entry: Entry = { side, quantity, pending: close ? undefined : 'new' };
  const refusal = replayEntryError(host, state, entry, { time });
  if (refusal) return refused(refusal);

  const decision = replayBiasDecision(
    host.profile().config,
    state,
    position,
    entry,
    host.market(price, time),
  );
  // Passes without a decision, or with a warning whose signature the trader has just approved.
  // `approved` is undefined on the first call and set on the second.
  if (decision && (decision.mode !== 'warn' || decision.signature !== approved)) {
    // The warning changed while the trader was answering, so his approval no longer fits; the
    // order is dropped rather than asked about again.
    if (decision.mode === 'warn' && approved !== undefined) return refused(biasChanged);
    const review = { ...decision, order: replayBiasOrder(state, side, quantity, 'Stratégie · Market') };
    if (decision.mode !== 'warn') {
      // Shown for information only: the refusal doesn't wait for the review to be closed.
      void host.review(review);
      return refused(decision.message, { reviewed: true });
    }
    // The replay stands still during the question, so that the answer concerns the market that the
    // trader sees.
    host.pause();
    const asked = host.review(review);
    // The advance that revealed the signal ends before the trader can answer.
    const pausedAt = Promise.resolve().then(() => state.replayTime);
    return asked.then(async confirmed => {
      if (!confirmed) return unsent(biasCancellation);
      // The approval counts only for the same replay at the same moment. A restart, or a clock
      // that moved on, drops the order.
      if (host.running() !== state || state.replayTime !== (await pausedAt)) return unsent(biasChanged);
      // Goes through every check again, as the account may have changed. The time is never before
      // the last quote: with a signal at 1,000 and a quote at 1,500, it is 1,500.
      return sendSignal(host, order, Math.max(time, state.last?.time ?? time), still, decision.signature);
    });
  }
  const placed = placeReplayOrder(state.orders, { side, quantity, type: 'market' }, { time });
  Object.assign(placed, { strategy: true, bracketSettings: state.bracketSettings });
  host.refresh();
  return accepted(`Stratégie · ${toRelaySide(side)} ${quantity} · prochaine cotation en Replay.`);
}

/** The simulated account of the running replay. */
export function replaySource(host: AccountHost): IdeaSource {
  // Shows the result to the trader and hands it on unchanged.
  function told(result: ActionResult): ActionResult {
    host.say(result.text, 'panel', 'ladder');
    return result;
  }

  return {
    scope(state) {
      // Needs a running replay, as does `sizing`; `held` and the sends cope without one.
      const { pnl, risk, isPending, cushion } = readAccount(host, host.running()!);
      const isOccupied = pnl.quantity !== 0 || isPending;
      return {
        state,
        key: replayProfile,
        label: 'Replay',
        simulationOnly: true,
        equity: pnl.equity,
        cushion,
        contracts: ideaCap(host.profile()),
        ...scopeError(
          ['blocked', risk.reason],
          ['occupied', isOccupied && 'Cette échéance a déjà une position ou un ordre Replay.'],
        ),
      };
    },
    // Names no account or instrument, so both are undefined in each strategy scope of the replay
    // and compare as equal.
    strategy: ({ contract }) => ({ permitted: true, label: `Replay · ${contract?.name}` }),
    held() {
      const state = host.running();
      if (!state) return undefined;
      // Inside an advance the last bar is ahead of the clock.
      const { quantity, average } = positionAt(state);
      const contractId = state.contract.id;
      // Stop levels of the bracket are turned into working orders on the closing side, the form in
      // which `heldPosition` looks for a covering stop. Targets and waiting entries are left out.
      const orders = currentReplayTargetLevels(state)
        .filter(({ tag }) => tag.startsWith('SL'))
        .map(stop => ({
          contractId,
          side: closingSide(quantity),
          quantity: stop.quantity,
          stopPrice: stop.price,
        }));
      // A flat contract still gives a row, with quantity 0, which reads as known to be flat rather
      // than unknown.
      return { positions: [{ contractId, quantity, average }], orders };
    },
    sizing(key) {
      const { pnl, risk, isPending, cushion } = readAccount(host, host.running()!);
      const profile = host.profile();
      // With a position or a waiting order only the quantity is given, and the absent risk marks
      // it as unverified. Equity and cushion are left out when they can't be told in USD.
      return {
        key,
        label: 'Replay · simulation',
        simulationOnly: true,
        contracts: ownCap(profile),
        ...(pnl.usd && { equity: pnl.equity, cushion }),
        ...(pnl.quantity || isPending ? { existingQuantity: Math.abs(pnl.quantity) } : nothingHeld),
        eligible: pnl.usd && profile.ready,
        error:
          risk.reason ||
          (!pnl.usd && 'Valeur en USD du Replay indisponible.') ||
          (profile.ready ? '' : 'Réglages du Replay en cours de synchronisation.'),
        ...notes(
          'Compte simulé : marge initiale par contrat non paramétrée.',
          isPending && 'Un ordre Replay est en attente ; son risque doit être vérifié.',
        ),
      };
    },
    async sendBracket({ state }, bracket, still) {
      const running = host.running();
      if (!running) return unsent(biasChanged);
      // Used before the order and again through `active`, because a position or an order may
      // appear in between.
      const isFlat = () => !positionAt(running).quantity && !pendingOrders(running).length;
      if (!isFlat()) return told(refused(notFlat));
      const { order, levels } = bracketTerms(bracket, state.contract!.tickSize);
      const before = running.orders.length;
      const text = submitReplayOrder(host, order, { levels, active: () => isFlat() && still() });
      // `submitReplayOrder` answers with a text alone, so success is read from the list: one more
      // order than before, or the text of an order that awaits its review.
      return told(running.orders.length > before || text === awaitsReview ? accepted(text) : refused(text));
    },
    sendStrategyOrder(_scope, order, time, still) {
      const result = sendSignal(host, order, time, still);
      // A direct result stays synchronous; only an order that had to ask the trader comes back as
      // a promise.
      return result instanceof Promise ? result.then(told) : told(result);
    },
  };
}
