/*
 * Answers what the ideas ask about accounts by passing each question to the source that the shown
 * market selects. A scope is a snapshot that the caller brings back with its order, so a send
 * first compares it with the current chart. The same comparison goes along as a callback, which
 * lets the source ask again after its own waits. A strategy's close is also noted, which holds
 * back entries under the same account and contract for a short while.
 */
import { feedDelay, marketNow } from '../../feeds/market-clock';
import { isIbkrEquity } from '../../feeds/relays/ibkr-equities';
import type { MarketState } from '../../feeds/types';
import { messageOf } from '../../shell/net/failures';
import { type AccountKey, type Broker, brokerOf } from '../../trading/accounts/account-key';
import { type ActionResult, refused, unknown, unsent } from '../../trading/action-result';
import { maxAge } from '../../trading/freshness';
import { replayProfile } from '../../trading/risk/limits/profiles';
import { biasChanged } from '../../trading/risk/orders/order-block';
import type { CloseNotes } from './close-notes';
import { heldPosition } from './inventory';
import { type IdeaSource, unlisted } from './source';
import type { IdeaAccounts, StrategyScope, TradeIdeaScope } from './types';

/** What the accounts of the ideas need of the panel. */
export interface IdeaAccountsNeeds {
  /** Absent where a venue isn't built. */
  sources: Partial<Record<Broker | 'replay', IdeaSource>>;
  market(): MarketState | undefined;
  chartAccount(): AccountKey | undefined;
  /** The accounts of the group in force. */
  linked(): readonly AccountKey[];
  closes: CloseNotes;
  show(result: ActionResult): void;
  onChange: IdeaAccounts['onChange'];
}

/** The live price only looks recent: the market's time follows the trades, also when they come late. */
function isFeedLate(state: MarketState): boolean {
  // A replay, or a market without a last trade, doesn't count as late.
  if (state.replayTime !== undefined || !state.last) return false;
  const delay = feedDelay(state);
  return delay > 0 && marketNow(state) + delay - state.last.time > maxAge.price;
}

/** Chooses the venue of the shown market for each question of the ideas. */
export function createIdeaAccounts(needs: IdeaAccountsNeeds): IdeaAccounts {
  const { sources, market } = needs;
  const isReplay = () => market()?.replayTime !== undefined;

  function chartSource(): IdeaSource | undefined {
    const key = needs.chartAccount();
    // A running replay wins over the chosen account, and no account at all falls back to
    // 'zirivez'. A venue without a source gives undefined.
    return sources[isReplay() ? 'replay' : key ? brokerOf(key) : 'zirivez'];
  }

  function tradeIdeaOrderScope(): TradeIdeaScope | undefined {
    const state = market();
    const contract = state?.contract;
    return contract && !contract.readOnly && !isIbkrEquity(contract)
      ? chartSource()?.scope(state)
      : undefined;
  }

  function strategyScope(): StrategyScope | undefined {
    const [state, source] = [market(), chartSource()];
    if (!state?.contract || !source || isIbkrEquity(state.contract)) return undefined;
    // `now` is fixed when the scope is made, while `position` asks the same source anew at each
    // call.
    return {
      ...source.strategy(state),
      state,
      now: state.replayTime === undefined ? marketNow(state) : state.replayTime,
      position: () => heldPosition(source.held(state)).quantity,
    };
  }

  /** The source of a scope, while that is still the chart's. */
  function sourceOf({ key, state }: TradeIdeaScope): IdeaSource | undefined {
    // The state is compared by identity, so a scope also lapses once another state object takes
    // its place under the same key.
    const current = tradeIdeaOrderScope();
    return current?.key === key && current.state === state ? chartSource() : undefined;
  }

  function failed(error: unknown): ActionResult {
    // A thrown error doesn't prove that the order never left, so the outcome is unknown rather
    // than refused.
    const result = unknown(`État de l’envoi à vérifier dans les ordres ouverts. ${messageOf(error)}`);
    needs.show(result);
    return result;
  }

  function refuseLate(): ActionResult {
    const result = refused('Flux en retard · aucune entrée envoyée sur un prix ancien.');
    needs.show(result);
    return result;
  }

  return {
    tradeIdeaOrderScope,
    strategyScope,
    onChange: needs.onChange,
    biasAutomationPosition() {
      const state = market();
      return state?.contract ? heldPosition(chartSource()?.held(state)) : {};
    },
    readPositionSizingAccounts() {
      const [state, now] = [market(), Date.now()];
      if (isReplay()) return sources.replay ? [sources.replay.sizing(replayProfile, state, now)] : [];
      // A linked group replaces the chart's account; with neither, the list is empty.
      const keys = needs.linked().length ? needs.linked() : [needs.chartAccount() || []].flat();
      // A key whose venue has no source still gets a row, marked as unavailable.
      return keys.map(key => sources[brokerOf(key)]?.sizing(key, state, now) ?? unlisted(key));
    },
    async sendBracket(scope, order, still, click) {
      const source = sourceOf(scope);
      if (!source) return unsent(biasChanged);
      if (isFeedLate(scope.state)) return refuseLate();
      const applies = () => sourceOf(scope) === source && !isFeedLate(scope.state) && still();
      return source.sendBracket(scope, order, applies, click).catch(failed);
    },
    sendStrategyOrder(scope, order, time, still) {
      const key = [scope.accountId, scope.instrumentId ?? scope.state.contract?.id].join();
      // Exits pass both this check and the one for a late feed: only an entry is held back by
      // them.
      const isClosed = () => !order.close && needs.closes.isRecent(key);
      const isLate = () => !order.close && isFeedLate(scope.state);
      if (isLate()) return refuseLate();
      if (isClosed()) return unsent('Position fermée à l’instant · aucune entrée envoyée.');
      // Compares with a freshly built scope. If there is none, `state` is undefined and the answer
      // is false.
      const applies = () => {
        const { state, accountId, instrumentId, permitted } = strategyScope() ?? {};
        const isSame = state === scope.state && accountId === scope.accountId;
        const isAllowed = instrumentId === scope.instrumentId && permitted === true;
        return isSame && isAllowed && !isLate() && !isClosed() && still();
      };
      if (!applies()) return unsent('Automatisation désactivée avant l’envoi.');
      // Noted before the order leaves, so that entries are already held back while the exit is
      // under way, but after `applies`, so that a close dropped above blocks nothing. A scope
      // without an account id, such as the replay's, leaves no note.
      if (order.close && scope.accountId !== undefined) needs.closes.note(key);
      try {
        // The source exists here: `applies` has just built a strategy scope from it, with no wait
        // in between.
        const result = chartSource()!.sendStrategyOrder(scope, order, time, applies);
        return result instanceof Promise ? result.catch(failed) : result;
      } catch (error) {
        return failed(error);
      }
    },
    async margin(scope, idea, quantity, still) {
      const failure = { error: 'Aperçu de marge IBKR indisponible.' };
      const preview = sourceOf(scope)?.margin?.(scope, idea, quantity, () => !!sourceOf(scope) && still());
      // A missing source, a source without a margin preview and a rejected preview all end in the
      // same failure.
      return preview?.catch(() => failure) ?? failure;
    },
  };
}
