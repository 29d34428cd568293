/*
 * Puts one relay provider behind the interface through which the chart's bar trades. It holds no
 * state: each call reads the desk's context afresh, so a change of account or contract shows at
 * the next call. A context of the other provider counts as none, which leaves the bar without a
 * scope and makes a managing action come back unsent.
 */
import type { LiveMarketState } from '../../feeds/types';
import type { BarBroker } from '../../trading/accounts/types';
import { unsent } from '../../trading/action-result';
import type { RelayDesk } from './relay-desk';
import { modeLabel, scopeKey } from './scope';
import { sentence } from './sentence';
import type { BrokerChartContext, RelayScope } from './types';

/**
 * Without a reason in access and without a scope, the contract's name decides: a name such as
 * MNQZ5 matches the pattern and reads as a search for its IBKR equivalent, while ESZ5 asks for
 * another choice.
 */
function describeIbkr({ access, scope, equity }: BrokerChartContext, { contract }: LiveMarketState): string {
  if (equity) return sentence(contract?.name, contract?.kind === 'etf' ? 'FNB' : 'Action', access);
  if (access) return access;
  if (scope) return `${modeLabel(scope.mode)} · ${scope.contract.symbol}`;
  return /^M?NQ[HMUZ]/i.test(contract?.name ?? '')
    ? `Recherche de l’équivalent IBKR de ${contract?.name}…`
    : 'Sélectionne une échéance NQ ou MNQ sur le graphique.';
}

function describeRithmic({ label, access, scope, canSend }: BrokerChartContext): string {
  const waiting = scope
    ? !canSend && 'Synchronisation Rithmic…'
    : 'Sélectionne une échéance sur le graphique pour trader ici.';
  // The bar has room for two short lines: what keeps orders back comes first.
  return sentence(access || waiting, label, scope?.contract.symbol);
}

/** How the chart's bar trades the accounts of a relay. */
export function relayBarBroker(
  desk: RelayDesk,
  provider: RelayScope['provider'],
  market: () => LiveMarketState | undefined,
): BarBroker {
  function context(): BrokerChartContext | undefined {
    const shown = desk.context();
    return shown?.provider === provider ? shown : undefined;
  }

  return {
    broker: provider === 'IBKR' ? 'ibkr' : 'rithmic',
    cancelsAtOnce: provider === 'Rithmic',
    scope() {
      const shown = context();
      // An equity on screen yields no scope here, even when the context has one.
      if (!shown?.scope || shown.equity) return undefined;
      const { scope, canSend, canCancel, canClose } = shown;
      // The two providers name an account differently: IBKR by the scope's id, Rithmic by the
      // context's label.
      const id = provider === 'IBKR' ? scope.id : shown.label;
      const { symbol } = scope.contract;
      const rights = { canSend, canCancel, canClose };
      return { id, symbol, identity: scopeKey(scope), state: scope.state, ...rights };
    },
    describe() {
      const [shown, live] = [context(), market()];
      if (!shown || !live) return '';
      return provider === 'IBKR' ? describeIbkr(shown, live) : describeRithmic(shown);
    },
    unread() {
      // Three answers that callers must tell apart: undefined when nothing is unread, an empty
      // string when an IBKR account is, and the access text otherwise. Testing for truthiness
      // would take an unread IBKR account for a read one.
      const { isUnread, access = '' } = context() ?? {};
      // IBKR's reason is short.
      return isUnread ? (provider === 'IBKR' ? '' : access) : undefined;
    },
    async manage(action, _key, active) {
      // Read at the moment of the action, so an account deselected since the last drawing gets
      // nothing.
      const scope = context()?.scope;
      return scope
        ? desk.broker(provider).manage(action, scope, active)
        : unsent('La sélection des comptes a changé.');
    },
  };
}
