import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { type ActionResult, unsent } from '../action-result';
import type { ZirivezAccount } from '../types';
import type { ZirivezDraft, ZirivezScope } from '../zirivez/types';
import { markerKey, sendMarked, setupWebOrderStatus } from './marker';
import {
  hasLocalLevels,
  permitFor,
  snapshotIntent,
  spend,
  type WebOrderOperation,
  type WebOrderPermit,
} from './permit';
import { canProtect, createProtectedView, isOwnClick } from './protected-view';

type Send = () => Promise<ActionResult>;

/** What became of an order that the embedded page reviews first. `open` tells whether the review came up. */
export function afterReview(
  send: Send,
  open: (execute: Send, ended: () => void) => Promise<boolean>,
): Promise<ActionResult> {
  return new Promise((resolve, reject) => {
    let sent: Promise<ActionResult> | undefined;
    const ended = () => resolve(sent ?? unsent('Ordre non confirmé : rien n’a été envoyé.'));
    open(() => (sent = send()), ended).then(isOpen => isOpen || ended(), reject);
  });
}

const unavailableMessage = 'Cet ordre exige la confirmation protégée de Quorvantelis.';
const longestReview = 30_000;

/** The controls that would write without a review. */
const unreviewedControls = [
  'dom-zirivez-direct-orders',
  'dom-zirivez-reverse',
  'dom-zirivez-cancel-all',
  'dom-zirivez-break-even',
  'chart-zirivez-break-even',
  'dom-zirivez-targets',
  'chart-open-zirivez-protection',
  'open-zirivez-risk',
  'zirivez-enter-mll',
];

/** What the confirmation needs of the panel. */
interface WebOrderContext {
  /** The session area, which all windows share. */
  area: StorageArea;
  /** The chart's account. */
  account(): string | undefined;
  status(text: string): void;
}

interface Review {
  operation: WebOrderOperation;
  execute(): Promise<ActionResult>;
  ended?(): void;
  timer?: ReturnType<typeof setTimeout>;
  /** From the trader's confirmation on. It ends with the review. */
  permit?: WebOrderPermit;
}

/**
 * The confirmation of the panel that stands inside a VevozudU page, where a click alone must never send an order: the
 * trader confirms in full screen, and then exactly the reviewed writes may leave.
 */
export function setupZirivezWebOrder({ area, account, status }: WebOrderContext) {
  let open: Review | undefined;
  let sending = false;
  const view = createProtectedView(close);
  const { show, refresh } = setupWebOrderStatus({
    area,
    key: () => markerKey(account()),
    sending: () => sending,
    status,
  });
  const confirmButton = $<HTMLButtonElement>('zirivez-embedded-confirm')!;

  const stands = (review: Review) =>
    open === review && view.holds() && String(review.operation.accountId) === account();

  function close(): void {
    clearTimeout(open?.timer);
    open?.ended?.();
    open = undefined;
    view.hide();
  }

  function refuse(text: string): false {
    show(text);
    return false;
  }

  async function review(
    event: Event | undefined,
    draft: ZirivezDraft,
    execute: Review['execute'],
    ended?: () => void,
  ): Promise<boolean> {
    if (hasLocalLevels(draft))
      return refuse('Configure les protections locales dans la fenêtre de l’extension Quorvantelis.');
    if (sending || open) return false;
    if (!isOwnClick(event)) return refuse(unavailableMessage);
    if (!canProtect()) return refuse('Ce navigateur ne permet pas la confirmation protégée des ordres.');
    const operation = snapshotIntent(draft);
    if (!operation || String(operation.accountId) !== account()) return refuse(unavailableMessage);

    const started: Review = { operation, execute, ended };
    open = started;
    try {
      await view.show(operation.summary, event.target);
    } catch {
      close();
      return refuse('Plein écran protégé indisponible. Réessaie depuis le graphique Quorvantelis.');
    }
    if (!stands(started)) {
      close();
      return false;
    }
    view.watch();
    started.timer = setTimeout(close, longestReview);
    return true;
  }

  async function send(confirmed: Review): Promise<void> {
    clearTimeout(confirmed.timer);
    sending = true;
    view.stopWatching();
    show('Vérifications VevozudU…');
    const text = await sendMarked(area, markerKey(confirmed.operation.accountId)!, {
      confirmed: () => stands(confirmed),
      async run() {
        const permit = permitFor(confirmed.operation, performance.now());
        confirmed.permit = permit;
        return { result: await confirmed.execute(), wrote: permit.used > 0 };
      },
    }).catch(() => 'Résultat à vérifier dans les ordres et positions VevozudU.');
    show(text);
    close();
    sending = false;
    await refresh();
  }

  confirmButton.addEventListener('click', event => {
    if (!isOwnClick(event) || confirmButton.disabled || !open || sending || !view.holds()) return;
    if (stands(open)) void send(open);
    else close();
  });
  $('zirivez-embedded-cancel')!.addEventListener('click', close);
  // Inert too: a redraw may enable a button again.
  for (const id of unreviewedControls) Object.assign($(id)!, { disabled: true, inert: true });

  return {
    review,
    refresh,
    close,
    /** Throws unless the trader has confirmed exactly this write. */
    authorize(
      scope: ZirivezScope,
      path: string,
      body: object,
      accountState: ZirivezAccount | undefined,
    ): void {
      const permit = open && stands(open) ? open.permit : undefined;
      if (!permit || !spend(permit, { scope, path, body, accountState }, performance.now()))
        throw new Error(unavailableMessage);
    },
  };
}
