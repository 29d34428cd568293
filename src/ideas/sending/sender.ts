import { matchingSizingAccount } from '../../journal/grades/sizing-account';
import type { SizingAccount } from '../../journal/sizing/types';
import { guard } from '../../shell/guard';
import { biasCancellation, biasChanged } from '../../trading/risk/orders/order-block';
import type { BiasReview, ReviewBias } from '../../trading/risk/types';
import type { IdeaAccounts, Still, TradeIdeaScope } from '../accounts/types';
import type { ProposedIdea, SizedIdea } from '../model/types';
import { type IdeaRoute, sendTradeIdeaOrder } from './send-order';

/** One click that sends an idea. */
export interface IdeaSending {
  scope: TradeIdeaScope;
  idea: SizedIdea;
  /** The caller's own conditions; that the account is still this one and free is tested here. */
  still: Still;
  /** The trader's click, by which an embedded page places its review. */
  click?: Event;
  /** Shown first: only a confirmation goes on. */
  review?: BiasReview;
  /** French texts for a declined review, and for conditions that no longer hold after it. */
  declined?: string;
  changed?: string;
  /** The questions are over and the order is on its way. */
  onLeave?(): void;
}

/** What became of a send, in French. */
export interface IdeaReceipt {
  text: string;
  /** The order stands or may stand: this window won't send it again. */
  locked: boolean;
}

/** The one way in which a window sends ideas, one at a time and each once. */
export interface IdeaSender {
  readonly sending: boolean;
  submitted(scope: Pick<TradeIdeaScope, 'key' | 'state'>, idea: ProposedIdea): boolean;
  /** The chart's account now. That a running send keeps it busy is no error of it. */
  account(): { scope?: TradeIdeaScope; accounts: readonly SizingAccount[] };
  /** Never rejects. */
  send(sending: IdeaSending): Promise<IdeaReceipt>;
}

/** What the sender needs of the panel. */
export interface IdeaSenderNeeds extends Pick<IdeaRoute, 'entryPolicyFor'> {
  accounts: Pick<IdeaAccounts, 'tradeIdeaOrderScope' | 'readPositionSizingAccounts' | 'sendBracket'>;
  review: ReviewBias;
  /** A send began or ended. */
  changed(): void;
}

/** What the trader reads of an idea that has left already. */
export const alreadySent = 'Vérifie cet ordre dans les ordres ouverts.';

/** Whether two scopes are the same account on the same market. */
export function sameScope(one: TradeIdeaScope | undefined, two: TradeIdeaScope | undefined): boolean {
  return one !== undefined && one.key === two?.key && one.state === two.state;
}

function submissionKey({ key, state }: Pick<TradeIdeaScope, 'key' | 'state'>, idea: ProposedIdea): string {
  const { side, entry, stop, target, orderType = 'limit' } = idea;
  return JSON.stringify([key, state.contract?.id, side, entry, stop, target, orderType]);
}

/** The sender of a window. */
export function createIdeaSender({
  accounts: source,
  review,
  entryPolicyFor,
  changed,
}: IdeaSenderNeeds): IdeaSender {
  const route: IdeaRoute = { sendBracket: (...order) => source.sendBracket(...order), entryPolicyFor };
  const sent = new Set<string>();
  let sending = false;

  function account() {
    const scope = guard('account of an idea', () => source.tradeIdeaOrderScope());
    const accounts = source.readPositionSizingAccounts();
    if (!sending || scope?.errorKind !== 'busy') return { scope, accounts };
    const own = matchingSizingAccount(accounts, scope);
    return {
      scope: { ...scope, error: undefined, errorKind: undefined },
      accounts: accounts.map(row => (row === own ? { ...row, error: undefined, eligible: undefined } : row)),
    };
  }

  async function run(request: IdeaSending, key: string): Promise<IdeaReceipt> {
    const { scope, idea, declined = biasCancellation } = request;
    const still = () =>
      guard('conditions of an idea', () => {
        const now = account().scope;
        return sameScope(now, scope) && !now?.error && request.still();
      }) === true;
    if (request.review && !(await review(request.review))) return { text: declined, locked: false };
    if (!still()) return { text: request.changed ?? biasChanged, locked: false };
    sent.add(key);
    request.onLeave?.();
    const { outcome, text, completed } = await sendTradeIdeaOrder(route, scope, idea, still, request.click);
    const locked = outcome === 'accepted' || outcome === 'unknown' || completed === true;
    if (!locked) sent.delete(key);
    return { text: text || 'Compte indisponible pour cet ordre.', locked };
  }

  return {
    get sending() {
      return sending;
    },
    submitted: (scope, idea) => sent.has(submissionKey(scope, idea)),
    account,
    async send(request) {
      const key = submissionKey(request.scope, request.idea);
      if (sending) return { text: 'Une opération de trading est en cours.', locked: false };
      if (sent.has(key)) return { text: alreadySent, locked: true };
      sending = true;
      changed();
      try {
        return await run(request, key);
      } catch {
        sent.add(key);
        return { text: 'État de l’envoi à vérifier dans les ordres ouverts.', locked: true };
      } finally {
        sending = false;
        changed();
      }
    },
  };
}
