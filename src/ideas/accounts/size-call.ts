/*
 * Gives the journal a function that suggests a number of contracts for its own call, based on the
 * account and contract that the ideas would use now.
 */
import type { SizingSettings } from '../../journal/sizing/types';
import type { SizeTrade } from '../../journal/trade/entry/entry-decision';
import { orderSizing } from '../model/order-sizing';
import type { IdeaAccounts } from './types';

/** Sizes the journal's own call on the chart's account; nothing while that takes no idea. */
export function sizeAudioTrade(accounts: IdeaAccounts, policy: () => SizingSettings): SizeTrade {
  // Scope and policy are read at each call, so a changed account or setting counts from the next
  // call on.
  return (idea, plan, sample, breakEven) => {
    const scope = accounts.tradeIdeaOrderScope();
    const contract = scope?.state.contract;
    const size = orderSizing({ scope, contract, idea, plan, sample, breakEven, policy: policy() });
    if (!scope || !size || !Number.isFinite(size.suggested)) return undefined;
    return { suggested: size.suggested, conditional: size.conditional, key: scope.key };
  };
}
