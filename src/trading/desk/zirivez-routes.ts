import { zirivezKey } from '../accounts/account-key';
import { type ActionResult, refused, unsent } from '../action-result';
import { maxAge } from '../freshness';
import type { GroupRoutes } from '../groups/groups';
import type { GroupAction, GroupOrder } from '../groups/types';
import { domStopMarketError } from '../stop-trigger';
import type { ZirivezOrder } from '../types';
import type { ZirivezController } from '../zirivez/controller';
import type {
  BrokerView,
  Refusal,
  ZirivezDraft,
  ZirivezEntryDraft,
  ZirivezOrderRequest,
} from '../zirivez/types';
import type { OneClose } from './one-close';
import type { OrderDesk } from './order-desk';
import { type EntryProtection, withProtection } from './protection-settings';

const noAccount: Refusal = { error: 'Sélectionne un compte VevozudU autorisé.' };

/** What the routes work on. */
export interface RouteServices {
  desk: Pick<OrderDesk, 'say' | 'submitDraft' | 'sendsDirectly'>;
  /** The controller of the chart's account. */
  chart(): ZirivezController | undefined;
  controller(accountId: number): ZirivezController;
  protection(accountId: number): EntryProtection;
  groups(): GroupRoutes;
  closing: Pick<OneClose, 'run'>;
  reviewEmbedded(event: Event | undefined, draft: ZirivezDraft, send: () => Promise<ActionResult>): void;
}

/** How a draft is submitted. */
export interface SubmitOptions {
  /** The trader has just confirmed it on the chart. */
  confirmed?: boolean;
  /** Why it may no longer leave; asked again just before it does. */
  objection?(): string | undefined;
}

/** The last trade against which a stop's trigger is judged, while the view is that of the click. */
function referencePrice(view: BrokerView | undefined, seen: BrokerView | undefined): number | undefined {
  if (!view || view.stale || view.account.id !== seen?.account.id || view.contract.id !== seen.contract.id)
    return undefined;
  return Math.abs(Date.now() - view.tradeTime!) <= maxAge.price ? view.tradePrice : undefined;
}

/** Something is open or may be: the embedded page's review covers this close alone. */
const hasToClose = (view: BrokerView | undefined) => !!view?.position || !!view?.maybeOpen || !!view?.stale;

/** The roads from a click in the ladder, on the chart or on the phone's bar to the order desk or the group. */
export function createZirivezRoutes(services: RouteServices) {
  const { desk, chart, groups } = services;

  function submitZirivez(draft: ZirivezDraft | Refusal, event?: Event, options: SubmitOptions = {}): void {
    if (draft.error !== undefined) {
      if (!draft.quiet) desk.say(draft.error, 'warn');
      return;
    }
    const { objection } = options;
    // The draft's own account, whatever the picker shows by the time it is confirmed.
    const controller = services.controller(draft.scope.account.id);
    const isAsked = draft.kind === 'entry' && !options.confirmed && !desk.sendsDirectly();
    const refusal = isAsked ? controller.refuseOverCap(draft) : undefined;
    if (refusal) {
      desk.say(refusal.error, 'warn');
      return;
    }
    const send = async () => {
      const reason = objection?.();
      if (reason) return refused(reason);
      if (draft.kind !== 'close') return controller.send(draft, objection && (() => !objection()));
      return (
        (await services.closing.run(() => controller.send(draft))) ??
        unsent('Une fermeture est déjà en cours.')
      );
    };
    if (draft.kind === 'close' || draft.kind === 'flatten') controller.primeClose();
    desk.submitDraft(
      {
        summary: draft.summary,
        stands: () => controller.holds(draft.scope),
        confirmed: options.confirmed || draft.kind === 'cancel' || draft.kind === 'cancel-all',
        send,
        reviewEmbedded: click => services.reviewEmbedded(click, draft, send),
      },
      event,
    );
  }

  function prepareZirivezOrder(order: ZirivezOrderRequest): ZirivezEntryDraft | Refusal {
    const controller = chart();
    if (!controller) return noAccount;
    const protection = services.protection(controller.accountId);
    const request = withProtection(order, protection);
    if (request.error !== undefined) return request;
    const draft = controller.prepare(request);
    if (draft.error === undefined && protection.source === 'platform')
      draft.summary += ' · Protections gérées sur VevozudU';
    return draft;
  }

  return {
    submitZirivez,
    prepareZirivezOrder,
    placeZirivezFromDom(order: GroupOrder, event?: Event): void {
      const seen = chart()?.get();
      const objection =
        order.type === 'stop-market'
          ? () => domStopMarketError(order.side, order.stop, referencePrice(chart()?.get(), seen))
          : undefined;
      const error = objection?.();
      if (error) desk.say(error, 'warn');
      else if (groups().inForce()) void groups().placeGroupedOrder(order, () => !objection?.());
      else submitZirivez(prepareZirivezOrder(order), event, { objection });
    },
    manageZirivezChartOrder(
      action: 'modify' | 'cancel' | 'close',
      order?: ZirivezOrder,
      price?: number,
      event?: Event,
    ): void {
      if (action === 'close' && groups().inForce()) void groups().manageChartGroup('flatten');
      else if (
        !(action === 'cancel' && order && groups().cancelGroupedOrder(zirivezKey(order.accountId), order.id))
      )
        submitZirivez(chart()?.prepareAction(action, order, price) ?? noAccount, event);
    },
    manageContract(action: GroupAction, event?: Event): void {
      const controller = chart();
      if (groups().inForce()) void groups().manageChartGroup(action);
      else if (action === 'flatten' && hasToClose(controller?.get()))
        submitZirivez(controller!.prepareManagement('close'), event);
      else submitZirivez(controller?.prepareContractAction(action) ?? noAccount, event);
    },
  };
}
