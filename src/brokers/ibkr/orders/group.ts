import { ibkrAccountId, ibkrKey } from '../../../trading/accounts/account-key';
import { type ActionResult, accepted, refused, unsent } from '../../../trading/action-result';
import { type CheckTime, tooSlow } from '../../../trading/check-time';
import type { GroupAnswer, GroupLeg, GroupLine, GroupTask } from '../../../trading/groups/types';
import type { BiasApproval } from '../../../trading/risk/types';
import type { Work } from '../../lane/lanes';
import type { Turn } from '../../lane/turn';
import type { Active } from '../../venue/types';
import { ibkrRiskMetrics } from '../account/metrics';
import { runChange } from '../core';
import { relayFuture } from '../snapshot';
import type { IbkrCore, Instrument, PlainOrder } from '../types';
import { orderBody, selectionChanged } from './body';
import { checkIbkrOrder, type Decision, seemsToReduce } from './check';
import { manageIbkrAccount } from './manage';
import { askPreview, awaitPreview } from './margin';
import { post } from './post';
import { riskSnapshot } from './read-until';

const passed = accepted('Ordre vérifié.');

/** One account's share of a grouped entry, from its preview to its transmission. */
function groupLeg(
  core: IbkrCore,
  { key, label, quantity }: GroupLine,
  { instrument, order, group }: { instrument: Instrument; order: PlainOrder; group: string[] },
  active: Active,
  time: CheckTime,
) {
  const account = ibkrAccountId(key);
  const context = instrument.symbol;
  const body = { ...orderBody({ account, instrument }, { ...order, quantity }), ticket: crypto.randomUUID() };
  const approval: BiasApproval = { aside: time.aside };
  let approved: { turn: Turn; decision: Decision } | undefined;

  async function step(work: Work, ending = ''): Promise<ActionResult | undefined> {
    if (!active()) return unsent(selectionChanged);
    const result = await core.lanes.entry(
      key,
      active,
      async turn => {
        await core.services.profiles.load(key);
        await riskSnapshot(core, account);
        return work(turn);
      },
      { approval, reduces: seemsToReduce(core, body) },
    );
    if (!active()) return unsent(selectionChanged);
    return result === passed ? undefined : { ...result, text: `${account} · ${result.text}${ending}` };
  }

  async function previewMargin(turn: Turn): Promise<ActionResult> {
    const id = await askPreview(core, body, 'Aperçu TWS incertain.');
    const row = await awaitPreview(core, turn, { account }, id);
    return row?.margin ? passed : refused('L’aperçu TWS est incomplet. L’envoi du groupe est annulé.');
  }

  const preview = () =>
    step(async turn => {
      checkIbkrOrder(core, turn, body, { context, group, preview: true });
      // TWS takes its time for the margin, but the reads before it belong to the checks.
      return time.aside(() => previewMargin(turn));
    });

  const leg: GroupLeg = {
    key,
    label,
    quantity,
    checkedAt: 0,
    recheck: () =>
      step(async turn => {
        approved = { turn, decision: checkIbkrOrder(core, turn, body, { context, group }) };
        leg.checkedAt = Date.now();
        return passed;
      }, ' · Envoi du groupe annulé.'),
    send: () =>
      runChange(core, account, active, async () => {
        if (time.isOver()) return refused(tooSlow('IBKR'));
        // An exit of this account since its check has called the order back.
        if (!approved?.turn.active()) return unsent(selectionChanged);
        // The checks of the other accounts have taken time, in which a pause or a lock may have begun.
        const metrics = ibkrRiskMetrics(core.accounts.snapshot(), account, core.services.market());
        const { reason } = core.services.profiles.live(key, metrics);
        if (reason && !approved.decision.reduceOnly) return refused(reason);
        const request = { ...body, ...approved.decision, action: 'send' };
        const { id } = await post(core, request, 'résultat incertain, vérifie TWS');
        return accepted(`ordre #${id} transmis`, { orderId: id });
      }),
  };
  return { leg, preview };
}

/** Previews and checks an entry for every IBKR account of a group. Nothing leaves; a refusal names its account. */
export async function prepareGroup(
  core: IbkrCore,
  lines: GroupLine[],
  instrument: Instrument,
  order: PlainOrder,
  active: Active,
  time: CheckTime,
): Promise<GroupLeg[] | ActionResult> {
  const group = lines.map(({ key }) => ibkrAccountId(key));
  const shares = lines.map(line => groupLeg(core, line, { instrument, order, group }, active, time));
  for (const step of [...shares.map(({ preview }) => preview), ...shares.map(({ leg }) => leg.recheck)]) {
    const refusal = await step();
    if (refusal) return refusal;
  }
  return shares.map(({ leg }) => leg);
}

/** Cancels, closes or reverses a contract on the IBKR accounts of a group. */
export async function manageGroup(core: IbkrCore, task: GroupTask): Promise<GroupAnswer[]> {
  const { action, contract, link } = task;
  const { accounts } = core;
  const group = task.accounts.map(({ key }) => ibkrAccountId(key));
  const future = () => relayFuture(accounts.snapshot(), contract.name);
  const instrument = future();
  const mode = link?.mode ?? accounts.snapshot()?.mode;
  const active = () =>
    task.active() && accounts.snapshot()?.mode === mode && future()?.conId === instrument?.conId;

  async function manage(account: string): Promise<ActionResult> {
    if (!instrument) return refused('Échéance IBKR indisponible.');
    const orderId = link?.orders.get(ibkrKey(account));
    if (link && typeof orderId !== 'number') return refused('Aucun ordre groupé associé à ce compte.');
    const what = ({ 'cancel-all': 'cancel', flatten: 'flat', reverse: 'reverse' } as const)[action];
    const managed = { account, instrument, group, orderId: orderId as number | undefined };
    return manageIbkrAccount(core, what, managed, active);
  }

  const results: ActionResult[] = action === 'reverse' ? [] : await Promise.all(group.map(manage));
  for (const account of group.slice(results.length)) {
    const isUnsure = results.some(({ disarm }) => disarm);
    results.push(isUnsure ? unsent('Inversion précédente à vérifier dans TWS.') : await manage(account));
  }
  return results.map((result, index) => ({ label: `IBKR · ${group[index]}`, result }));
}
