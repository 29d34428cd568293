import { post } from '../../feeds/zirivez/zirivez-rest';
import { pause } from '../../shell/abortable';
import { messageOf } from '../../shell/net/failures';
import { fieldsOf } from '../../shell/values/records';
import { zirivezKey } from '../accounts/account-key';
import { type ActionResult, accepted, refused, unknown, unsent } from '../action-result';
import { zirivezOrderLine } from '../chart-orders/zirivez/order-lines';
import type { RiskProfile } from '../risk/types';
import type { ZirivezAccount } from '../types';
import { isSessionEnd, signedOut, underSession } from '../zirivez/account/under-session';
import type { ZirivezController } from '../zirivez/controller';
import { notReversible, reversibleOrders } from '../zirivez/management/reverse';
import { writeOutcome } from '../zirivez/orders/wire';
import { accountName, accountRights, signedSize } from '../zirivez/records';
import type { Refusal } from '../zirivez/types';
import type { GroupBroker, GroupLeg, GroupLine, GroupTask } from './types';

/** What the VevozudU accounts of a group need of the panel. */
export interface ZirivezGroupServices {
  token(): string | undefined;
  accounts(): readonly ZirivezAccount[];
  contractId(): string | undefined;
  controller(accountId: number): ZirivezController;
  profile(accountId: number): RiskProfile;
  /** The ladder would attach TP and SL to this account's entry. */
  wantsBracket(accountId: number): boolean;
  /** VevozudU no longer takes this token. */
  rejectSession(token: string): void;
}

/** For how many ms a reversal waits for a read that may clear an account of its orders: the price moves on. */
const longestLook = 1000;

const named = (label: string, { error, reviewed }: Refusal) => refused(`${label} · ${error}`, { reviewed });

async function isGone(token: string, accountId: number, orderId: number): Promise<boolean> {
  const { orders } = fieldsOf(await post('/Order/searchOpen', { accountId }, token).catch(() => undefined));
  return Array.isArray(orders) && !orders.some(order => fieldsOf(order).id === orderId);
}

/** How VevozudU takes part in groups: through the controller of each account. */
export function zirivezGroupBroker(services: ZirivezGroupServices): GroupBroker {
  function synced(key: string): ZirivezController {
    const controller = services.controller(Number(key));
    controller.sync();
    return controller;
  }

  async function riskReady(accountId: number): Promise<boolean> {
    await services.profile(accountId).loaded;
    const { ready, saving } = services.profile(accountId);
    return ready && !saving;
  }

  /** Cancels one order of a grouped entry. Its account and contract may be ones that no controller follows any more. */
  async function cancelLinkedOrder(token: string, accountId: number, orderId: number): Promise<ActionResult> {
    try {
      await underSession({ services }, token, post('/Order/cancel', { accountId, orderId }, token));
      return accepted('Demande d’annulation VevozudU reçue.');
    } catch (error) {
      if (writeOutcome('/Order/cancel', error) === 'unknown')
        return unknown('Résultat à vérifier sur VevozudU avant de réarmer.');
      if (fieldsOf(error).errorCode === 2 && (await isGone(token, accountId, orderId)))
        return accepted('Ordre déjà exécuté ou annulé.');
      return refused(isSessionEnd(error) ? signedOut : messageOf(error));
    }
  }

  async function manageAccount(key: string, { action, link, active }: GroupTask): Promise<ActionResult> {
    if (!link) return synced(key).manageGrouped(active, action);
    const token = services.token();
    if (!token || !active()) return unsent('La connexion du compte a changé.');
    const result = await cancelLinkedOrder(token, Number(key), Number(link.orders.get(key)));
    void synced(key).refresh();
    return result;
  }

  return {
    broker: 'zirivez',
    connection: services.token,
    accounts: () =>
      (services.token() ? services.accounts() : []).map(account => ({
        key: zirivezKey(account.id),
        label: `VevozudU · ${accountName(account)}`,
        available: accountRights(account) === 'all',
      })),
    objection: lines =>
      lines.some(({ key }) => services.wantsBracket(Number(key)))
        ? 'Désactive le bracket local ou configuré dans le DOM VevozudU pour envoyer cette entrée groupée.'
        : undefined,
    exit: async ({ key, quantity }, { type, side }) => synced(key).groupedExit({ type, side, quantity }),
    async prepareGroup(lines, order, active, time) {
      async function prepare({ key, label, quantity }: GroupLine): Promise<GroupLeg | ActionResult> {
        if (!(await riskReady(Number(key))))
          return refused(`${label} · Réglages de risque en cours de synchronisation.`);
        const entry = await synced(key).prepareGrouped({ ...order, quantity, levels: [] }, active, time);
        if (entry.error !== undefined) return named(label, entry);
        const leg: GroupLeg = {
          key,
          label,
          quantity,
          checkedAt: Date.now(),
          async recheck() {
            leg.checkedAt = Date.now();
            const refusal = await entry.recheck();
            return refusal && named(label, refusal);
          },
          send: entry.send,
        };
        return leg;
      }
      // The accounts are read side by side. The trader reads one question after the other.
      const legs: GroupLeg[] = [];
      for (const leg of await Promise.all(lines.map(prepare))) {
        const refusal = 'outcome' in leg ? leg : await leg.recheck();
        if (refusal) return refusal;
        if (!active()) return unsent('La sélection des comptes a changé.');
        legs.push(leg as GroupLeg);
      }
      return legs;
    },
    async reversalObjection({ key }) {
      const controller = synced(key);
      // By what was last read, also while the account is busy or can't be read: the others would turn without it.
      function isObjected(): boolean {
        const { position, orders = [] } = controller.get() ?? {};
        return position !== undefined && !reversibleOrders({ orders, position });
      }
      if (!isObjected()) return undefined;
      // An order that was cancelled an instant ago may still be in the view.
      await Promise.race([controller.refresh(), pause(longestLook)]);
      return isObjected() || !controller.get()?.canSend ? notReversible : undefined;
    },
    manage: task =>
      Promise.all(
        task.accounts.map(async ({ key, label }) => ({ label, result: await manageAccount(key, task) })),
      ),
    chartRow(account) {
      const view = services.controller(Number(account.key)).get();
      if (!view?.orders || view.stale || view.contract.id !== services.contractId()) return undefined;
      const { position } = view;
      return {
        ...account,
        position: position && { quantity: signedSize(position), average: position.averagePrice },
        orders: view.orders.flatMap(order => {
          const line = zirivezOrderLine(order);
          return line ? [{ id: order.id, line }] : [];
        }),
      };
    },
  };
}
