/*
 * Answers what ideas, automation and strategy ask about VevozudU accounts, and sends their orders.
 * The reading methods derive their answers at each call from the controllers' views, with `funds`
 * giving the cushion to both `scope` and `sizing`. Both kinds of entry are first prepared as a
 * draft and then pass through `enterFlat`, which lets the shared entry guard decide before the
 * controller places anything. A close skips that guard but reports to it once accepted. Failures
 * met here are shown through `refuse`, the others by the controller.
 */
import type { MarketState } from '../../feeds/types';
import { zirivezKey } from '../../trading/accounts/account-key';
import { type ActionResult, refused } from '../../trading/action-result';
import { limitedIdeaCushion } from '../../trading/desk/idea-cushion';
import { zirivezLiveTotals, zirivezOpenPnl } from '../../trading/loss-limits/live-totals';
import { zirivezLossDisplay } from '../../trading/loss-limits/mll';
import type { ZirivezRiskSnapshot } from '../../trading/loss-limits/types';
import type { RiskProfile } from '../../trading/risk/types';
import { fromZirivezSide } from '../../trading/sides';
import type { ZirivezAccount, ZirivezOrder, ZirivezPosition } from '../../trading/types';
import type { ZirivezController } from '../../trading/zirivez/controller';
import { accountName, accountRights, remainingSize, signedSize } from '../../trading/zirivez/records';
import type {
  BrokerView,
  Refusal,
  ZirivezEntryDraft,
  ZirivezOrderRequest,
} from '../../trading/zirivez/types';
import { bracketTerms } from './bracket';
import type { FlatEntries } from './flat-entry';
import { type Holdings, inventory, isUnverified } from './inventory';
import { justOpened } from './just-opened';
import {
  type IdeaSource,
  ideaCap,
  notes,
  ownCap,
  scopeError,
  smallest,
  unavailable,
  unlisted,
} from './source';
import type { Still } from './types';

/** What the VevozudU accounts of the ideas need of the panel. */
export interface ZirivezSourceNeeds {
  embedded: boolean;
  accounts(): readonly ZirivezAccount[];
  chartAccount(): ZirivezAccount | undefined;
  chart(): ZirivezController | undefined;
  controller(accountId: number): ZirivezController;
  profile(accountId: number): RiskProfile;
  limits(account: ZirivezAccount): ZirivezRiskSnapshot | undefined;
  /** What the trader can do to get a missing MLL. */
  limitsHint(account: ZirivezAccount): string;
  /**
   * While true, `scope` blocks the account's ideas and asks the trader for Auto OCO Brackets, as
   * the idea's protections couldn't be passed on.
   */
  followsPlatform(accountId: number): boolean;
  /** Prepares an entry with the protection that the trader has set in the ladder. */
  prepare(order: ZirivezOrderRequest): ZirivezEntryDraft | Refusal;
  /** Runs `send` at once, or in the embedded page after its review. */
  reviewed(draft: ZirivezEntryDraft, send: () => Promise<ActionResult>, click?: Event): Promise<ActionResult>;
  /** Shows a result that the controller hasn't told. */
  show(result: ActionResult): void;
  entries: FlatEntries;
}

/**
 * In milliseconds, the largest gap between a view's observation and now for which `sizing` still
 * uses the view.
 */
const longestSilence = 15_000;
/**
 * The order types whose stop price `held` reports. `sizing` reads type 5 as well, through
 * `allStops`.
 */
const fixedStops = [3, 4];
const allStops = [3, 4, 5];
const notReady = 'Compte VevozudU en cours de synchronisation ou indisponible.';

/**
 * Entry and close must build the same key, or a close wouldn't free its own entry. The contract is
 * part of it, so entries in two contracts of one account don't exclude each other.
 */
const entryKey = ({ accountId }: ZirivezController, contractId: string) =>
  `${zirivezKey(accountId)}:${contractId}`;

/**
 * A position's size carries its sign, while an order keeps its remaining size and its side apart.
 * An order whose type isn't in `stops` gets no stop price, even if the row has one.
 */
const holdings = (positions: ZirivezPosition[], orders: ZirivezOrder[], stops: number[]): Holdings => ({
  positions: positions.map(row => ({
    contractId: row.contractId,
    quantity: signedSize(row),
    average: row.averagePrice,
  })),
  orders: orders.map(row => ({
    contractId: row.contractId,
    quantity: remainingSize(row),
    side: fromZirivezSide(row.side),
    stopPrice: stops.includes(row.type) ? (row.stopPrice ?? undefined) : undefined,
  })),
});

/** The account's value, and its distances to the MLL and to the daily limit. */
function funds(view: BrokerView, limits: ZirivezRiskSnapshot | undefined, now: number) {
  const { balance, freshEquity: equity, daily } = zirivezLiveTotals(view, zirivezOpenPnl(view), now);
  const { dmll } = zirivezLossDisplay(limits, equity, balance);
  // The limit counts by its size, whatever its sign; 0 or a missing one means that there is no
  // daily limit.
  const dll = Math.abs(limits?.dll ?? 0);
  // With a limit of 1000, a day at -400 leaves 600 and a day at +200 leaves 1200. It is undefined
  // both without a limit and without a known day, which `isDayUnknown` tells apart.
  const dayLeft = dll && daily !== undefined ? dll + daily : undefined;
  // Without the distance to the MLL there is no cushion, even if the daily reserve is known.
  const cushion = dmll === undefined ? undefined : limitedIdeaCushion(smallest(dmll, dayLeft), view.risk);
  return { equity, dmll, dayLeft, cushion, isDayUnknown: dll > 0 && dayLeft === undefined };
}

/** The VevozudU accounts behind the ideas. */
export function zirivezSource(needs: ZirivezSourceNeeds): IdeaSource {
  // For refusals that no controller has told: a sender must have shown its result before it
  // returns it.
  function refuse(text: string): ActionResult {
    const result = refused(text);
    needs.show(result);
    return result;
  }

  /** The controller tests that the contract is flat, but on lists that may not show another window's entry yet. */
  async function enterFlat(
    controller: ZirivezController,
    draft: ZirivezEntryDraft,
    state: MarketState,
    still: Still,
  ) {
    const { id } = draft.scope.contract;
    // Tells who has shown the result. Once `place` is called, the controller has; if the guard
    // stopped the entry before that, the trader has seen nothing yet and `refuse` must show the
    // text.
    let isPlaced = false;
    const result = await needs.entries.enter({
      key: entryKey(controller, id),
      // Reads the trades when the guard asks, not when the draft was made, so that an opening
      // which the position list doesn't show yet still counts.
      isFlat: () => !justOpened(controller.get()?.stats?.trades, id, state),
      still,
      send(active) {
        isPlaced = true;
        return controller.place(draft, active);
      },
    });
    return isPlaced ? result : refuse(result.text);
  }

  return {
    scope(state) {
      const view = needs.chart()?.get();
      if (!view) return undefined;
      const { account, canSend, pending, stale, position, orders, risk } = view;
      const { equity, dmll, cushion, isDayUnknown } = funds(view, needs.limits(account), Date.now());
      // True when a running operation is the only thing seen to prevent sending. The "blocked" row
      // for `notReady` is then passed over, and "busy" stands last so that a position or an order
      // is told first.
      const isOnlyBusy = pending && !stale && orders !== undefined && accountRights(account) === 'all';
      return {
        state,
        key: `zirivez:${account.id}`,
        label: `VevozudU · ${accountName(account)}`,
        provider: 'zirivez',
        propFirm: true,
        equity,
        contracts: ideaCap(needs.profile(account.id)),
        cushion: isDayUnknown ? undefined : cushion,
        marginMessage:
          dmll === undefined ? `Drawdown avant le MLL indisponible. ${needs.limitsHint(account)}` : undefined,
        ...scopeError(
          ['blocked', risk?.reason],
          [
            'blocked',
            needs.followsPlatform(account.id) &&
              'Sélectionne Auto OCO Brackets pour ce compte pour transmettre les protections de l’idée.',
          ],
          ['blocked', !canSend && !isOnlyBusy && notReady],
          [
            'occupied',
            Boolean(position || orders?.length) && 'Cette échéance a déjà une position ou un ordre VevozudU.',
          ],
          ['busy', !canSend && notReady],
        ),
      };
    },
    strategy(state) {
      const account = needs.chartAccount();
      const name = account ? `VevozudU · ${accountName(account)}` : 'Aucun compte sélectionné';
      // `canTrade` must be exactly true, while `simulated` excludes an account only when it is
      // exactly false: an absent value passes.
      const mayTrade = account?.canTrade === true && account.simulated !== false;
      const isFed = state.replayTime === undefined && state.feedReady === true;
      // The first text that applies is the one told, so the embedded page's rule hides the other
      // two.
      const obstacle =
        (needs.embedded && 'Sur la page VevozudU, chaque ordre demande ton clic.') ||
        (!mayTrade && 'Choisis un compte de trading autorisé.') ||
        (!isFed && 'Le flux n’est pas encore prêt.');
      return {
        accountId: account && zirivezKey(account.id),
        label: `${name} · ${state.contract?.name}`,
        permitted: !obstacle,
        obstacle: obstacle || undefined,
      };
    },
    held(state) {
      const { position, orders, stale, stats, contract } = needs.chart()?.get() ?? {};
      // Orders not loaded or a stale view mean that the holding is unknown, which must not be read
      // as flat.
      if (!orders || stale) return undefined;
      const held = holdings(position ? [position] : [], orders, fixedStops);
      // Only an empty position list is completed from the trades. The quantity found there comes
      // without an average price, and the orders are kept.
      const opened = position ? 0 : justOpened(stats?.trades, contract!.id, state);
      return opened ? { ...held, positions: [{ contractId: contract!.id, quantity: opened }] } : held;
    },
    sizing(key, state, now) {
      const account = needs.accounts().find(({ id }) => zirivezKey(id) === key);
      if (!account) return unlisted(key);
      const label = `VevozudU · ${accountName(account)}`;
      const view = needs.controller(account.id).get();
      // The comparison is negated so that a missing `observedAt`, which gives NaN, counts as too
      // old. A gap of exactly 15,000 still passes, and a view dated ahead of `now` is held to the
      // same limit.
      if (!view || view.stale || !(Math.abs(now - view.observedAt!) <= longestSilence))
        return unavailable(key, label, 'Compte VevozudU en cours de synchronisation.');
      const { accountPositions: positions, accountOrders: orders, contract, risk } = view;
      const { equity, dmll, dayLeft, cushion } = funds(view, needs.limits(account), now);
      // If either list is missing, `inventory` gets undefined instead of empty lists, so that
      // unknown isn't mistaken for nothing held.
      const held = inventory(
        positions && orders && holdings(positions, orders, allStops),
        contract.id,
        state,
        now,
      );
      const profile = needs.profile(account.id);
      // Only these objections make the account ineligible; a risk reason is told when none of them
      // applies. `!(equity > 0)` also catches an unknown equity.
      const objection =
        (accountRights(account) !== 'all' && 'Ce compte VevozudU n’autorise pas le trading.') ||
        (!profile.ready && 'Réglages de risque VevozudU en cours de synchronisation.') ||
        (!(equity! > 0) && 'Équité VevozudU récente indisponible pour ce compte.');
      return {
        key,
        label,
        provider: 'zirivez',
        propFirm: true,
        equity,
        cushion,
        ...held,
        contracts: ownCap(profile),
        eligible: !objection,
        error: objection || risk?.reason || '',
        ...notes(
          'Marge initiale non requise · compte prop firm VevozudU. Le coussin MLL/DLL reste une limite de perte.',
          dmll === undefined &&
            'Distance au MLL de ce compte non confirmée ; aucune valeur d’un autre compte n’est reprise.',
          dayLeft === undefined && 'Réserve de perte journalière native non confirmée.',
          held.existingQuantity === undefined && 'Inventaire du compte à synchroniser.',
          isUnverified(held) && 'Risque des positions ou ordres existants non vérifié.',
        ),
      };
    },
    async sendBracket({ state }, bracket, still, click) {
      // Taken once and kept through the review, so the order goes to the controller that prepared
      // it even if the chart changes meanwhile.
      const controller = needs.chart();
      if (!controller) return refuse('Compte indisponible pour cet ordre.');
      const { order, levels } = bracketTerms(bracket, state.contract!.tickSize);
      const draft = controller.prepare({
        ...order,
        levels,
        chartBracketPrice: bracket.entry,
        requireOco: true,
      });
      if (draft.error !== undefined) return refuse(draft.error);
      // The flat check runs inside the callback, hence after any review, and judges the contract
      // as it is when the order is about to leave.
      return needs.reviewed(draft, () => enterFlat(controller, draft, state, still), click);
    },
    async sendStrategyOrder({ accountId, state }, { side, quantity, close }, _time, still) {
      const controller = needs.chart();
      const view = controller?.get();
      const isThere =
        view && zirivezKey(view.account.id) === accountId && view.contract.id === state.contract?.id;
      // The chart may have moved on since the signal: unless it still shows the scope's account
      // and contract, the order would go elsewhere. A close asks for `canClose`, because `canSend`
      // concerns entries.
      if (!controller || !isThere || !(close ? view.canClose : view.canSend))
        return refuse('Compte ou cotation VevozudU indisponible pour cet ordre.');
      if (close) {
        const result = await controller.closeStrategyPosition(controller.prepareManagement('close'), still);
        // Only an accepted close is reported to the guard; after any other outcome the position
        // may still be there.
        if (result.outcome === 'accepted') await needs.entries.closed(entryKey(controller, view.contract.id));
        return result;
      }
      // Unlike a bracket, a signal brings no levels, so the draft takes the protection set in the
      // ladder.
      const draft = needs.prepare({ side, quantity, type: 'market' });
      if (draft.error !== undefined) return refuse(draft.error);
      return enterFlat(controller, draft, state, still);
    },
  };
}
