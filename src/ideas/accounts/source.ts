import type { MarketState } from '../../feeds/types';
import type { SizingAccount } from '../../journal/sizing/types';
import type { AccountKey } from '../../trading/accounts/account-key';
import type { RiskProfile } from '../../trading/risk/types';
import type { Holdings } from './inventory';
import type { IdeaAccounts, ScopeErrorKind, StrategyScope, TradeIdeaScope } from './types';

/** One venue behind the ideas. All but `sizing` speak of the chart's account and the shown market. */
export interface IdeaSource extends Pick<IdeaAccounts, 'sendBracket' | 'sendStrategyOrder'> {
  scope(state: MarketState): TradeIdeaScope | undefined;
  strategy(
    state: MarketState,
  ): Pick<StrategyScope, 'accountId' | 'instrumentId' | 'label' | 'permitted' | 'obstacle'>;
  /** What is held in the contract of the shown market; nothing while that is unknown. */
  held(state: MarketState): Holdings | undefined;
  /** Any selected account of this venue, also a linked one. */
  sizing(key: AccountKey, state: MarketState | undefined, now: number): SizingAccount;
  margin?: IdeaAccounts['margin'];
}

/** Why an automatic order or an idea doesn't leave on a contract that may not be flat. */
export const notFlat = 'Ce contrat a une position ou un ordre à vérifier.';

type CapProfile = Pick<RiskProfile, 'ready' | 'config'>;

/** The account's own limit of contracts, if it has one. */
export const ownCap = ({ ready, config }: CapProfile): number | undefined =>
  ready && config.contracts > 0 ? config.contracts : undefined;

/** The most contracts that an idea may have. */
export const ideaCap = (profile: CapProfile): number => ownCap(profile) ?? 3;

/** The smallest of the amounts that are known. */
export function smallest(...amounts: (number | undefined)[]): number | undefined {
  const known = amounts.filter((amount): amount is number => Number.isFinite(amount));
  return known.length ? Math.min(...known) : undefined;
}

/** The first objection that applies, as a scope carries it. */
export function scopeError(
  ...objections: [ScopeErrorKind, string | false | undefined][]
): Pick<TradeIdeaScope, 'error' | 'errorKind'> {
  const [errorKind, error] = objections.find(([, text]) => text) ?? [];
  return { error: error || '', errorKind };
}

/** The notes that apply, as a sizing record carries them. */
export function notes(...texts: (string | false)[]): Pick<SizingAccount, 'constraints' | 'status'> {
  const constraints = texts.filter(text => text !== false);
  return { constraints, status: constraints.join(' ') };
}

/** An account of which nothing can be said. */
export const unavailable = (key: AccountKey, label: string, error: string): SizingAccount => ({
  key,
  label,
  eligible: false,
  error,
  constraints: [],
  status: error,
});

/** An account that is selected but in no broker's list. */
export const unlisted = (key: AccountKey): SizingAccount =>
  unavailable(key, key, 'Compte sélectionné indisponible.');
