import { $ } from '../../shell/lookup';
import type { StoredSettings } from '../../shell/settings';
import type { ActionResult } from '../../trading/action-result';
import type { StayingWarning } from '../../trading/dangers/dangers';
import { accountGreeting } from '../../trading/desk/account-greeting';
import { createBracketNotes } from '../../trading/desk/bracket-notes';
import { createBreakEven } from '../../trading/desk/break-even';
import { createConfirmationBar, lapsedConfirmation } from '../../trading/desk/confirmation-bar';
import { createOneClose, type OneClose } from '../../trading/desk/one-close';
import { createOrderDesk } from '../../trading/desk/order-desk';
import { createProtectionSettings, protectionKeys } from '../../trading/desk/protection-settings';
import { showRiskOrderBlock } from '../../trading/desk/question';
import { createTargetsDialog } from '../../trading/desk/targets-dialog';
import type { ProtectionSource, ReplayDesk } from '../../trading/desk/types';
import { createZirivezRoutes, type SubmitOptions } from '../../trading/desk/zirivez-routes';
import type { GroupAction, GroupOrder } from '../../trading/groups/types';
import type { BracketLevel } from '../../trading/targets/types';
import type { ZirivezOrder } from '../../trading/types';
import type {
  Refusal,
  ZirivezDraft,
  ZirivezEntryDraft,
  ZirivezOrderRequest,
} from '../../trading/zirivez/types';
import type { Panel } from '../panel';
import type { Trading } from './trading';
import { wireAccountView } from './wire-account-view';

/** The one door through which a prepared order leaves, and the panel that shows what came of it. */
export interface Desk {
  /** An order waits for the trader's confirmation. */
  hasStagedOrder(): boolean;
  /**
   * Sends what a VevozudU controller has prepared: after the embedded review, directly or from the confirmation bar. A
   * refusal is shown.
   */
  submitZirivez(draft: ZirivezDraft | Refusal, event?: Event, options?: SubmitOptions): void;
  /** Prepares an entry of the chart's account with the protection that the trader has set. */
  prepareZirivezOrder(order: ZirivezOrderRequest): ZirivezEntryDraft | Refusal;
  /** Shows the confirmation bar, also for the replay. It discards the chart's draft. */
  showZirivezConfirmation(summary: string, action: () => void): void;
  clearZirivezConfirmation(): void;
  /** "Envoi direct" of the VevozudU ticket is in force. */
  sendsDirectly(): boolean;
  /** Writes the VevozudU message lines of the chart and the ladder. */
  showZirivezMessage(message: string, tone?: 'warn'): void;
  /** Shows what became of a VevozudU operation. An unknown result ends direct sending. */
  showResult(result: ActionResult): void;
  /** Opens "Ordre bloqué · Gestion du risque" and gives the text back. */
  showRiskOrderBlock(reason: string): string;
  /** An entry of the ladder or the phone's bar: to the group, or prepared and submitted. */
  placeZirivezFromDom(order: GroupOrder, event?: Event): void;
  /** Moves or cancels an order or closes the position; a group or a grouped entry takes its share. */
  manageZirivezChartOrder(
    action: 'modify' | 'cancel' | 'close',
    order?: ZirivezOrder,
    price?: number,
    event?: Event,
  ): void;
  /** Reverses, cancels all or flattens the shown contract, for the group or the chart's account. */
  manageContract(action: GroupAction, event?: Event): void;
  protectionSource(accountId: number): ProtectionSource;
  bracketLevels(): readonly BracketLevel[];
  /** "Bracket order" is ticked. */
  bracketTicked(): boolean;
  breakEvenTicks(): number;
  /** All closes of the page, at whichever broker, run through this. */
  readonly closing: OneClose;
  /** Brings everything of VevozudU trading in line with session, account, market and replay. */
  syncZirivezTrading(): void;
  /** Redraws what shows the chart's account, once a display frame. */
  scheduleZirivezOrderView(): void;
  /** The trader has signed in himself, here or in another window: he says anew what leaves without a confirmation. */
  signedInByHand(): void;
  /** The trader has ended the session himself, here or in another window. */
  disconnected(): void;
  /** Puts the replay behind the break-even buttons and the phone's order bar. */
  setReplay(replay: ReplayDesk): void;
  /** Shows another broker's dangers among the staying lines. */
  addWarnings(read: () => readonly StayingWarning[]): void;
  /** All staying lines. */
  warnings(): StayingWarning[];
}

/** Connects the order desk, the confirmation bar and the account's panel. */
export function wireOrderDesk(panel: Panel, trading: () => Trading): Desk {
  const { accounts, risk, zirivez, webOrder } = trading();
  const { embedded } = panel.mode;
  const redraw = panel.scheduleChartRender;
  const isReplay = () => panel.replayMarket !== undefined;
  const discardDrafts = () => trading().chartOrders.clearReplayChartOrder();
  let replayDesk: ReplayDesk | undefined;
  const replay = () => (isReplay() ? replayDesk : undefined);

  const bar = createConfirmationBar({ isReplay, discardDrafts, redraw });
  const desk = createOrderDesk({
    embedded,
    bar,
    isLive: () => panel.token !== undefined && !isReplay(),
    hasAccount: () => accounts.zirivezAccount() !== undefined,
    discardDrafts,
    redraw,
  });

  function clearZirivezBracketDraft(): void {
    if (!isReplay() && (bar.isShown() || trading().chartOrders.hasDraft())) {
      discardDrafts();
      desk.say('');
    }
    redraw();
  }

  // An order that waits for its answer keeps the protection that its question names.
  const protections = createProtectionSettings(panel.local, () => {
    targets.follow();
    scheduleZirivezOrderView();
  });
  const notes = createBracketNotes(clearZirivezBracketDraft);
  const targets = createTargetsDialog(protections, () => zirivez.view()?.account, clearZirivezBracketDraft);
  const breakEven = createBreakEven({
    area: panel.local,
    embedded,
    desk,
    controller: zirivez.chart,
    replay,
    discardDrafts,
    redraw,
  });
  panel.settings.add({ name: 'protections', keys: protectionKeys, restore: protections.restore });
  const adoptBreakEven = (stored: StoredSettings) => breakEven.adopt(stored.breakEvenTicks);
  panel.settings.add({
    name: 'break-even',
    keys: ['breakEvenTicks'],
    restore: adoptBreakEven,
    follow: adoptBreakEven,
  });

  const closing = createOneClose(accounts.chartAccount);
  const routes = createZirivezRoutes({
    desk,
    chart: zirivez.chart,
    controller: zirivez.controller,
    protection: id => ({
      source: protections.source(id),
      bracket: notes.isTicked(),
      levels: protections.levels(),
      embedded,
    }),
    groups: () => trading().groups,
    closing,
    reviewEmbedded: (event, draft, send) => void webOrder.reviewEmbeddedZirivezAction(event, draft, send),
  });

  const warningReaders: (() => readonly StayingWarning[])[] = [zirivez.warnings];
  const warnings = () => warningReaders.flatMap(read => read());
  const scheduleZirivezOrderView = wireAccountView(panel, trading, {
    warnings,
    replay,
    status: desk.message,
    say: desk.say,
    paintControls(view) {
      const source = view && protections.source(view.account.id);
      notes.renderZirivezPlatformBrackets(view, source, trading().groups.inForce());
      breakEven.updateBreakEvenReadiness(view);
    },
  });

  function syncZirivezTrading(): void {
    if (!panel.token) targets.close();
    accounts.refreshTradingAccountChoices();
    zirivez.sync();
    resumeDirectSending();
    desk.paintLines();
    scheduleZirivezOrderView();
  }

  function resumeDirectSending(): void {
    const { account, contract } = zirivez.view() ?? {};
    if (account && contract && desk.direct.resume({ accountId: account.id, contractId: contract.id }))
      trading().chartOrders.directSendingOn();
  }

  accounts.onChange(({ byTrader, key, before }) => {
    const contractId = panel.market?.contract?.id;
    const isLost = before && !key && !panel.token && contractId;
    if (byTrader || (before && !isLost)) desk.direct.end();
    else desk.direct.interrupt(isLost ? { accountId: Number(before), contractId } : undefined);
    trading().chartOrders.endReplayOrderDrag();
    discardDrafts();
    zirivez.sync();
    // A chart that has no contract yet will get one. Over a stock the ladder would trade at IBKR.
    const opensLadder = byTrader && (contractId ? zirivez.view() : accounts.zirivezAccount());
    if (opensLadder) trading().ladder.openDockedLadder();
    // A close that failed because the session went must still be read once the account is back.
    const hasReturned = !byTrader && !(key && before);
    if (!hasReturned || desk.message().tone !== 'warn') desk.say(accountGreeting(accounts.zirivezAccount()));
  });
  accounts.addGuarded(zirivez.unwatchedBy);
  zirivez.onChange(scheduleZirivezOrderView);
  zirivez.onChange(resumeDirectSending);
  zirivez.onChange(() => bar.dropLapsed() && desk.say(lapsedConfirmation, 'warn'));
  zirivez.onMessage((text, tone) => desk.say(text, tone || undefined));
  risk.onGuard((_, field) => field === 'pauseUntil' && bar.clear());
  for (const id of ['dom-zirivez-direct-orders', 'dom-replay-direct-orders']) {
    const box = $<HTMLInputElement>(id)!;
    box.addEventListener('change', () => (box.checked ? trading().chartOrders.directSendingOn() : redraw()));
  }
  // The session may have started, and its accounts have come, while trading was being built.
  queueMicrotask(() => panel.trading && syncZirivezTrading());

  return {
    ...routes,
    hasStagedOrder: bar.isShown,
    showZirivezConfirmation: bar.show,
    clearZirivezConfirmation: bar.clear,
    sendsDirectly: desk.sendsDirectly,
    showZirivezMessage: desk.say,
    showResult: desk.showResult,
    showRiskOrderBlock,
    protectionSource: protections.source,
    bracketLevels: protections.levels,
    bracketTicked: notes.isTicked,
    breakEvenTicks: breakEven.ticks,
    closing,
    syncZirivezTrading,
    scheduleZirivezOrderView,
    signedInByHand: desk.direct.end,
    disconnected() {
      desk.direct.end();
      zirivez.signedOut();
      if (panel.restart) panel.restart.signedOut();
      else accounts.forgetInterrupted();
      notes.untick();
    },
    addWarnings: read => void warningReaders.push(read),
    warnings,
    setReplay(given) {
      replayDesk = given;
    },
  };
}
