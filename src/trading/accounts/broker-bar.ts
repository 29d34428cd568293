import { chartFeedNames } from '../../feeds/feed-names';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { steadyNow } from '../../shell/steady-clock';
import { type ActionResult, unsent } from '../action-result';
import { type Message, paintMessage, resultMessage } from '../desk/message-line';
import { askQuestion, showRiskOrderBlock } from '../desk/question';
import type { Operation, OperationKind, Operations } from '../groups/operations';
import type { GroupAction } from '../groups/types';
import type { Side } from '../sides';
import { type AccountKey, brokerOf } from './account-key';
import type { BarAction, BarBroker, BrokerChartScope } from './types';

type Right = 'canSend' | 'canCancel' | 'canClose';

const actions: Record<
  BarAction,
  { question: string; kind: OperationKind; grouped: GroupAction; right: Right }
> = {
  cancel: {
    question: 'Annuler les ordres du relais',
    kind: 'cancel',
    grouped: 'cancel-all',
    right: 'canCancel',
  },
  flat: {
    question: 'Annuler les ordres du relais et fermer la position',
    kind: 'exit',
    grouped: 'flatten',
    right: 'canClose',
  },
  reverse: { question: 'Inverser la position', kind: 'entry', grouped: 'reverse', right: 'canSend' },
};

/** By then a read has followed an answer, in ms. */
const readTime = 3000;

/** What the bar needs of the panel. */
export interface BrokerBarServices {
  operations: Operations;
  chartAccount(): AccountKey | undefined;
  /** A replay is shown, or an instrument that can only be looked at. */
  isViewOnly(): boolean;
  groupInForce(): boolean;
  manageGroup(action: GroupAction): void;
  suspendGroup(): void;
  placeMarket(side: Side, quantity: number): void;
  changed(): void;
}

/** Both name the same account and contract in the same load of the market. */
export const sameChartScope = (a?: BrokerChartScope, b?: BrokerChartScope): boolean =>
  a !== undefined && a.identity === b?.identity && a.state === b.state;

/** How long an entry took at a relay; empty when that isn't known. */
export function entryLatencyText(
  timing: { preparationMs?: number; responseMs?: number } | undefined,
  relay: string,
) {
  const [preparation, response] = [timing?.preparationMs, timing?.responseMs].map(ms =>
    Math.round(ms ?? Number.NaN),
  );
  if (!Number.isFinite(preparation + response)) return '';
  return `Préparation ${preparation} ms · Réponse ${relay} ${response} ms`;
}

/** The chart's order bar for the accounts that a relay reaches. */
export function createBrokerBar(services: BrokerBarServices) {
  const { operations } = services;
  const bar = $('ibkr-chart-trading')!;
  const direct = $<HTMLInputElement>('ibkr-direct')!;
  const quantity = $<HTMLInputElement>('ibkr-chart-quantity')!;
  const button = (name: Side | BarAction) => $<HTMLButtonElement>(`ibkr-chart-${name}`)!;
  const brokers: BarBroker[] = [];
  let directScope: BrokerChartScope | undefined;

  function selected() {
    const key = services.chartAccount();
    const broker = key && brokers.find(({ broker }) => broker === brokerOf(key));
    return broker ? { key, broker, scope: broker.scope(key) } : undefined;
  }

  function matches(scope: BrokerChartScope | undefined, right: Right): boolean {
    const now = selected()?.scope;
    return sameChartScope(scope, now) && now![right];
  }

  // Not `canSend`: a Rithmic account is unready for a moment after each order.
  const sendsDirectly = () => matches(directScope, 'canCancel');

  /** When the line told of a success. */
  let acceptedAt = Number.POSITIVE_INFINITY;
  /** The line is empty, or tells of a success that a read has followed: it needn't be true any more. */
  let isFree = true;

  function write(message: Message): void {
    acceptedAt = Number.POSITIVE_INFINITY;
    isFree = !message.text;
    paintMessage($('ibkr-chart-status'), message, false);
    paintMessage($('dom-ibkr-message'), message);
  }

  function say(result?: ActionResult): void {
    write(result ? resultMessage(result) : { text: '' });
    if (result?.outcome === 'accepted') acceptedAt = steadyNow();
  }

  /** Once an account can't be read, the reason takes the place of an old success. */
  function tellUnread(reason: string | undefined): void {
    if (reason === undefined) {
      if (steadyNow() > acceptedAt + readTime) isFree = true;
      else if (isFree) say();
    } else if (isFree) {
      acceptedAt = Number.POSITIVE_INFINITY;
      paintMessage($('ibkr-chart-status'), { text: reason }, false);
      paintMessage($('dom-ibkr-message'), { text: '' });
    }
  }

  function report(result: ActionResult): void {
    if (result.disarm) {
      directScope = undefined;
      services.suspendGroup();
      services.changed();
    }
    say(result);
    if (result.outcome === 'refused' && !result.reviewed && !result.technical && selected())
      showRiskOrderBlock(result.text);
  }

  async function run(kind: OperationKind, work: Operation): Promise<ActionResult> {
    const broker = selected()?.broker.broker;
    // The answer to the request before would pass for this one's.
    write({ text: broker ? `Demande ${chartFeedNames[broker]} en cours…` : '' });
    const result = await operations[kind](work);
    report(result);
    return result;
  }

  async function manage(action: BarAction): Promise<void> {
    if (services.groupInForce()) return services.manageGroup(actions[action].grouped);
    const { key, broker, scope } = selected() ?? {};
    const active = () => matches(scope, actions[action].right);
    const changed = unsent('La sélection des comptes a changé.');
    if (!key || !broker || !scope || !active()) return say(changed);
    if (!sendsDirectly() && !(action === 'cancel' && broker.cancelsAtOnce)) {
      const title = `${actions[action].question} · ${scope.id} · ${scope.symbol} ?`;
      if (!(await askQuestion({ title, lines: [], yes: 'Confirmer' }))) return;
      if (!active()) return say(changed);
    }
    await run(actions[action].kind, stands => broker.manage(action, key, () => stands() && active()));
  }

  for (const action of ['cancel', 'flat', 'reverse'] as const)
    button(action).addEventListener('click', () => void manage(action));
  for (const side of ['buy', 'sell'] as const)
    button(side).addEventListener('click', () => {
      if (quantity.reportValidity()) services.placeMarket(side, quantity.valueAsNumber);
    });
  direct.addEventListener('change', () => {
    directScope = direct.checked ? selected()?.scope : undefined;
    services.changed();
  });

  return {
    sendsDirectly,
    report,
    run,
    manage,
    clearStatus: () => say(),
    addBroker: (broker: BarBroker) => void brokers.push(broker),
    sync(): void {
      const { key, broker, scope } = selected() ?? {};
      if (!sendsDirectly()) directScope = undefined;
      direct.checked = directScope !== undefined;
      paintHidden(bar, !broker || services.isViewOnly());
      if (!key || !broker) return;
      const grouped = services.groupInForce();
      tellUnread(broker.unread(key));
      const [about, text] = [$('ibkr-chart-contract')!, broker.describe(key)];
      paintText(about, text);
      paintAttribute(about, 'title', text);
      direct.disabled = operations.busy() || !scope?.canSend;
      // On any account of a group the order may be an exit.
      for (const control of [button('buy'), button('sell')]) control.disabled = !grouped && direct.disabled;
      button('reverse').disabled = operations.busy() || !(grouped || scope?.canSend);
      button('flat').disabled = !(grouped || scope?.canClose);
      button('cancel').disabled = !(grouped || scope?.canCancel);
    },
  };
}
