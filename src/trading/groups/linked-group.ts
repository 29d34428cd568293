import type { Contract } from '../../feeds/types';
import { type AccountKey, brokerOf } from '../accounts/account-key';
import type { GroupBroker, GroupContext, GroupedAccount, LinkedGroup } from './types';

/** Why a group that ended by itself sends no entry. */
export const suspendedText =
  'Groupe suspendu : aucune entrée ne part. Vérifie les comptes, puis dans Multi-comptes réactive le groupe ou choisis « Revenir au compte du graphique ».';

/** A micro future is traded on one IBKR account only. */
export const microText = 'Sélectionne un compte IBKR individuel pour ce microcontrat.';

/**
 * The group of this window. One that ends by itself is suspended, not forgotten: the quantity field still holds the
 * leader's size, and an exit must still reach every account.
 */
export function createGroupState() {
  let state: { group?: LinkedGroup; suspended: boolean } = { suspended: false };
  return {
    /** The group that exits reach. */
    current: () => state.group,
    /** The group that entries go to. */
    armed: () => (state.suspended ? undefined : state.group),
    arm(group: LinkedGroup): void {
      state = { group, suspended: false };
    },
    suspend(): void {
      if (state.group) state = { ...state, suspended: true };
    },
    leave(): void {
      state = { suspended: false };
    },
  };
}

/** The group of a window. */
export type GroupState = ReturnType<typeof createGroupState>;

/** The names of the group's accounts. */
export const memberNames = ({ state, accounts }: Pick<GroupContext, 'state' | 'accounts'>): string[] => {
  const listed = accounts();
  return (state.current()?.keys ?? []).map(key => listed.find(account => account.key === key)?.label ?? key);
};

/** The brokers that hold one of these accounts. */
export function brokersOf(keys: readonly AccountKey[], brokers: readonly GroupBroker[]): GroupBroker[] {
  return brokers.filter(({ broker }) => keys.some(key => brokerOf(key) === broker));
}

/** What the chart knows of an account. */
export const chartRow = ({ brokers }: GroupContext, account: GroupedAccount) =>
  brokers.find(({ broker }) => broker === brokerOf(account.key))?.chartRow(account);

/** The broker's connection is no longer the one under which the group was armed. */
export const reconnected = (group: LinkedGroup, broker: GroupBroker): boolean =>
  broker.connection() !== group.connections[broker.broker];

/** The group has lost an account, or a broker that now stands for other money. */
export function isBroken(
  group: LinkedGroup,
  accounts: readonly GroupedAccount[],
  brokers: readonly GroupBroker[],
): boolean {
  return (
    group.keys.some(key => !accounts.some(account => account.key === key)) ||
    brokersOf(group.keys, brokers).some(broker => broker.endsWithConnection && reconnected(group, broker))
  );
}

/** The first reason why these accounts can't send together; empty when they can. */
export function groupedReadiness(
  keys: readonly AccountKey[],
  accounts: readonly GroupedAccount[],
  contract: Contract | undefined,
  brokers: readonly GroupBroker[],
): string {
  if (!contract) return 'Sélectionne un contrat sur le graphique.';
  if (contract.microRoot) return microText;
  if (keys.some(key => !accounts.find(account => account.key === key)?.available))
    return 'Un compte coché n’autorise pas l’envoi ou se synchronise.';
  return (
    brokersOf(keys, brokers)
      .map(broker => broker.readiness?.(contract))
      .find(Boolean) ?? ''
  );
}
