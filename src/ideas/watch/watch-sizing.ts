/*
 * Builds the function that sizes one signal at a time for a watch pass. The contract's order
 * sizing comes first, and without it there is no size; the account assessment can then only lower
 * the suggestion.
 */
import type { SizingAccount, SizingSettings } from '../../journal/sizing/types';
import { assessTradeIdeaSizing } from '../model/idea-sizing';
import { orderSizing } from '../model/order-sizing';
import { planQuality } from '../model/quality';
import type { SizeSignal, WatchInput } from './types';

/** Sizes the signals of a pass as the dialog would, but before any margin is previewed. */
export function watchSizing(
  { sourceFor, now: asOf, live, probabilityPolicy }: WatchInput,
  policy: SizingSettings,
  accounts: () => readonly SizingAccount[],
): SizeSignal {
  return signal => {
    const budgeted = orderSizing({ ...signal, policy });
    if (!budgeted) return undefined;
    const { row } = assessTradeIdeaSizing({
      ...signal,
      policy,
      probabilityPolicy,
      sourceFor,
      asOf,
      accounts: accounts(),
      quality: planQuality(signal.plan, signal.idea),
      eligibility: { allowed: live },
    });
    // Without a row the suggestion is zero: 3 against a row of 2 gives 2, against none 0.
    return { ...budgeted, suggested: Math.min(budgeted.suggested, row?.quantity ?? 0) };
  };
}
