/*
 * Translates what the relay venue asks into Rithmic requests. It keeps no state of its own: reads
 * come from the core's state, and orders, exits, cancels and closes are handed to the trading
 * modules with the caller's check of whether they are still wanted. A contract is named by its
 * symbol and compared by its expiry, which serves as conId.
 */
import { type ActionResult, unsent } from '../../../trading/action-result';
import type { GroupLeg, GroupTask } from '../../../trading/groups/types';
import type { RelayBroker, RelayScope } from '../../venue/types';
import { awayText } from '../connection';
import { rithmicExpiry, rithmicSymbol } from '../rows';
import type { RithmicCore } from './core';
import { prepareRithmicOrder, rithmicRequest, transmitRithmicOrder } from './entries';
import { provesExit, sendMarketExit } from './exits';
import { cancelRithmicOrder, manageRithmicAccount, rithmicLineOperations } from './management';
import { holding, type TradingConnection } from './state';

/**
 * The group's words for an action on the left, the relay's on the right.
 */
const barActions = { 'cancel-all': 'cancel', flatten: 'flat', reverse: 'reverse' } as const;

/** Rithmic behind the venue of the relays. */
export function createRithmicBroker(
  core: RithmicCore,
  connection: Pick<TradingConnection, 'accounts'>,
  openTicket: RelayBroker['openTicket'],
): RelayBroker {
  const { state } = core;

  async function manageMember(
    key: string,
    { action, contract, link, active }: GroupTask,
  ): Promise<ActionResult> {
    const symbol = rithmicSymbol(contract.name);
    // Both are tested before anything leaves, so the result can be unsent, which tells that
    // nothing has reached Rithmic.
    if (!symbol || !active()) return unsent('Échéance ou compte Rithmic indisponible.');
    // A linked order has another id on each account, so it is looked up by this member's key; the
    // task's action isn't used then.
    if (link) return cancelRithmicOrder(core, key, String(link.orders.get(key)), active);
    return manageRithmicAccount(core, key, symbol, barActions[action], active);
  }

  return {
    ...rithmicLineOperations(core),
    openTicket,
    heading: () => 'Rithmic',
    // Being away is told before being read-only, as an account can be both.
    accounts: () =>
      connection.accounts().map(({ key, label, trading, isAway }) => ({
        key,
        label,
        text: isAway ? `${label} · Hors ligne` : trading ? label : `${label} · Lecture seule`,
        available: state.ready(key),
      })),
    positions: key => state.read(key)?.positions ?? [],
    trades: name => rithmicSymbol(name) !== undefined,
    takesTiers: key => state.read(key)?.entryBrackets === true,

    context(chosen, market) {
      const account = state.account(chosen);
      if (!account) return undefined;
      const { key, label, system: mode, port, trading, isAway } = account;
      const symbol = market.contract?.name;
      const conId = rithmicExpiry(symbol);
      const about = { provider: 'Rithmic', id: key } as const;
      // Without an expiry there is no scope, and canCancel, canClose and canSend below are then
      // all false.
      const scope: RelayScope | undefined = conId
        ? { ...about, key, mode, port, state: market, contract: { symbol: symbol!, conId } }
        : undefined;
      const snapshot = state.read(key);
      return {
        ...about,
        label,
        scope,
        ...holding(snapshot, conId),
        isUnread: state.isUnread(key),
        access: isAway
          ? awayText
          : trading
            ? snapshot?.error
            : 'Relance le relais Rithmic de cette version en mode ordres.',
        canMove: true,
        canCancel: scope !== undefined && trading,
        // A wish to leave is told as long as nothing can be sent.
        canClose: scope !== undefined && (trading || isAway),
        canSend: scope !== undefined && state.ready(key),
      };
    },

    place: ({ key, contract }, entry, active, tiers) =>
      transmitRithmicOrder(core, key, rithmicRequest(contract.symbol, entry, tiers?.lots), active),
    cancel: ({ key }, { id }, active) => cancelRithmicOrder(core, key, String(id), active),
    manage: (action, { key, contract }, active) =>
      manageRithmicAccount(core, key, contract.symbol, action, active),

    async exit({ key, contract }, order) {
      const request = rithmicRequest(contract.symbol, order);
      // The proof comes first and the sending is left to the caller: undefined means that the
      // order isn't shown to be an exit. Once proven, the exit is sent with a check that always
      // agrees, so it isn't called off later.
      const isExit = await provesExit(core, key, request);
      return isExit ? () => sendMarketExit(core, key, request, () => true) : undefined;
    },
    async prepareGroup(lines, entry, market, active, time) {
      const request = rithmicRequest(market.contract?.name ?? '', entry);
      const legs: GroupLeg[] = [];
      // The lines are prepared one after another and nothing is sent here. A leg has no outcome; a
      // result does, and the first one ends the preparation, so the caller gets either a leg for
      // each line or one refusal.
      for (const line of lines) {
        const leg = await prepareRithmicOrder(core, line, request, active, time);
        if ('outcome' in leg) return leg;
        legs.push(leg);
      }
      return legs;
    },
    // The members are handled at the same time, so a slow account doesn't hold up the others, and
    // the results keep the order of the accounts.
    manageGroup: task =>
      Promise.all(
        task.accounts.map(async ({ key, label }) => ({ label, result: await manageMember(key, task) })),
      ),
  };
}
