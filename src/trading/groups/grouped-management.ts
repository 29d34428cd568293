import { messageOf } from '../../shell/net/failures';
import { type AccountKey, accountName, type Broker, brokerOf } from '../accounts/account-key';
import { refused, unknown, unsent } from '../action-result';
import { directionOf, type Side } from '../sides';
import { brokersOf, chartRow, groupedReadiness, microText, suspendedText } from './linked-group';
import { reportAccounts } from './report';
import type {
  GroupAction,
  GroupAnswer,
  GroupContext,
  GroupedAccount,
  GroupedOrderLink,
  GroupResult,
  GroupTask,
  LinkedGroup,
} from './types';

const actionNames: Record<GroupAction, string> = {
  reverse: 'Inversion',
  'cancel-all': 'Annulation',
  flatten: 'Fermeture',
};
const operationKinds = { reverse: 'entry', 'cancel-all': 'cancel', flatten: 'exit' } as const;
const reportOrder: Broker[] = ['zirivez', 'rithmic', 'ibkr'];

/** A link's orders are cancelled in their own contract, whatever the chart shows. */
function contractOf(context: GroupContext, link?: GroupedOrderLink): GroupTask['contract'] | undefined {
  const shown = context.market()?.contract;
  if (!link || link.contract === shown?.id) return shown;
  const listed = context.contracts().find(({ id }) => id === link.contract);
  return listed ?? (link.symbol ? { id: link.contract, name: link.symbol } : undefined);
}

/**
 * The buttons stand beside the position of the chart's account, which need not be of the group. With a `side`, only a
 * position that a Market order of that side would have taken off counts.
 */
export function leftOut(context: GroupContext, keys: readonly AccountKey[], side?: Side): GroupAnswer[] {
  const account = context.accounts().find(({ key }) => key === context.chartAccount());
  if (!account || keys.includes(account.key)) return [];
  const { quantity = 0 } = chartRow(context, account)?.position ?? {};
  const text = 'Hors du groupe : sa position reste OUVERTE. Reviens au compte du graphique pour la fermer.';
  const isMeant = side ? quantity * directionOf(side) < 0 : quantity !== 0;
  return isMeant ? [{ label: account.label, result: unsent(text) }] : [];
}

/** Why one of these accounts would stay behind in a reversal: the others would then stand against it. */
async function reversalObjection({ brokers }: GroupContext, accounts: readonly GroupedAccount[]) {
  const objections = accounts.map(async account => {
    const broker = brokers.find(({ broker }) => broker === brokerOf(account.key));
    const objection = await broker?.reversalObjection?.(account);
    return objection && `${account.label} · ${objection}`;
  });
  return (await Promise.all(objections)).find(Boolean);
}

/** Has every broker manage its own of these accounts, all at once. */
export async function manageAccounts(
  context: GroupContext,
  task: Omit<GroupTask, 'active'>,
  stands: () => boolean,
  group?: LinkedGroup,
): Promise<GroupAnswer[]> {
  const { accounts, link } = task;
  const brokers = brokersOf(
    accounts.map(({ key }) => key),
    context.brokers,
  ).toSorted((a, b) => reportOrder.indexOf(a.broker) - reportOrder.indexOf(b.broker));
  const answers = await Promise.all(
    brokers.map(async broker => {
      const own = accounts.filter(({ key }) => brokerOf(key) === broker.broker);
      const armedUnder = link ? link.mode : group?.connections[broker.broker];
      const connection = broker.endsWithConnection ? armedUnder : broker.connection();
      const active = () => stands() && broker.connection() === connection;
      try {
        return await broker.manage({ ...task, accounts: own, active });
      } catch (error) {
        return own.map(({ label }) => ({ label, result: unknown(messageOf(error)) }));
      }
    }),
  );
  return answers.flat();
}

/** Cancels, flattens or reverses on every account of the group at once; with a link, cancels that entry's orders. */
export async function manageChartGroup(
  context: GroupContext,
  action: GroupAction,
  link?: GroupedOrderLink,
): Promise<GroupResult> {
  const group = context.state.current();
  const keys = link ? [...link.orders.keys()] : group?.keys;
  if (!keys || context.isReplay()) return unsent('Vérifie les comptes du groupe.');
  const market = context.market();
  const contract = contractOf(context, link);
  if (!contract)
    return refused('Le contrat des ordres liés est indisponible. Recharge les contrats puis réessaie.');
  if (contract === market?.contract && market.contract.microRoot) return refused(microText);

  const accounts = context.accounts().filter(({ key }) => keys.includes(key));
  if (action === 'reverse') {
    if (!context.state.armed()) return refused(suspendedText);
    const unready = groupedReadiness(keys, accounts, market?.contract, context.brokers);
    if (unready) return refused(unready);
  }
  const chartAccount = context.chartAccount();
  const isSame = () =>
    !context.isReplay() &&
    (link !== undefined ||
      (context.market() === market &&
        context.state.current() === group &&
        context.chartAccount() === chartAccount));

  return context.operations[operationKinds[action]](async stands => {
    context.progress(`${actionNames[action]} · ${accounts.length} comptes…`);
    const objection = action === 'reverse' && (await reversalObjection(context, accounts));
    if (objection) return refused(`Aucun compte inversé · ${objection}`, { reviewed: true });
    const task = { action, accounts, contract, link };
    const answers = await manageAccounts(context, task, () => stands() && isSame(), group);
    const unavailable = 'Compte indisponible, annulation ou fermeture à vérifier.';
    // A close that hasn't reached every account is no success, whatever the others answer.
    const missed = action === 'flatten' ? { ...unknown(unavailable), disarm: false } : refused(unavailable);
    const unlisted = keys
      .filter(key => !accounts.some(account => account.key === key))
      .map(key => ({ label: accountName(key), result: missed }));
    const left = action === 'cancel-all' ? [] : leftOut(context, keys);
    return reportAccounts([...left, ...answers, ...unlisted]);
  });
}
