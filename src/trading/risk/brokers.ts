import { brokerOf, ibkrAccountId } from '../accounts/account-key';
import { replayProfile } from './limits/profiles';
import type { ProfileId, RiskAccountKind, RiskBroker } from './types';

/** Who comes first when several have an account on the chart. */
const precedence: readonly RiskAccountKind[] = ['replay', 'ibkr', 'rithmic', 'zirivez'];

/** Who holds the account of a profile. */
export const riskAccountKind = (id: ProfileId): RiskAccountKind =>
  id === replayProfile ? 'replay' : brokerOf(String(id));

/** Whether accounts of a kind are reached through a relay, which knows no entries and no age of a position. */
export const isRelayKind = (kind: RiskAccountKind): boolean => kind === 'ibkr' || kind === 'rithmic';

/** The brokers whose accounts have risk settings. */
export function createRiskBrokers() {
  const brokers = new Map<RiskAccountKind, RiskBroker>();
  const of = (id: ProfileId) => brokers.get(riskAccountKind(id));
  return {
    of,
    add: (broker: RiskBroker): void => void brokers.set(broker.kind, broker),
    /** The profile of the account that the chart trades on. */
    currentRiskAccount(): string | undefined {
      for (const kind of precedence) {
        const id = brokers.get(kind)?.chartAccount();
        if (id !== undefined) return String(id);
      }
      return undefined;
    },
    /** An account with its broker, in few words. */
    label(id: ProfileId): string {
      const kind = riskAccountKind(id);
      const key = String(id);
      const name = of(id)?.name(key) ?? (kind === 'ibkr' ? ibkrAccountId(key) : key);
      const labels = {
        replay: 'Replay',
        rithmic: name,
        ibkr: `IBKR · ${name}`,
        zirivez: `VevozudU · ${name}`,
      };
      return labels[kind];
    },
  };
}

/** The register of brokers. */
export type RiskBrokers = ReturnType<typeof createRiskBrokers>;
