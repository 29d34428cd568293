import { render } from 'lit-html';
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { clamp } from '../../shell/values/clamp';
import { createFilterForm } from './filter-form';
import { executionLine } from './lines';
import { createExecutionQuery } from './query';
import { statusParts } from './status';
import type { ExecutionContext } from './types';

const pageSize = 100;

/** The dialog "Transactions": the executions of all connected accounts. */
export function setupTransactions(context: () => ExecutionContext, storage: StorageArea) {
  const dialog = $<HTMLDialogElement>('zirivez-trades-dialog')!;
  const previous = $<HTMLButtonElement>('zirivez-trades-previous')!;
  const next = $<HTMLButtonElement>('zirivez-trades-next')!;
  const query = createExecutionQuery(context, storage, draw);
  const form = createFilterForm(() => {
    isEdited = true;
    draw();
  });
  let token: string | undefined;
  let drawnSession: unknown;
  let isEdited = false;
  let page = 0;

  function draw(): void {
    if (!dialog.open) return;
    const { accounts, session, contractName } = context();
    drawnSession = session?.trades;
    const found = query.found();
    const parts = statusParts(found, accounts.length > 0);
    if (isEdited) parts.push('Filtres modifiés · Clique sur Afficher.');
    paintText($('zirivez-trades-status')!, parts.join(' | '));

    const pages = Math.max(1, Math.ceil(found.rows.length / pageSize));
    page = clamp(page, 0, pages - 1);
    $('zirivez-trades-pages')!.hidden = pages === 1;
    previous.disabled = page === 0;
    next.disabled = page === pages - 1;
    paintText($('zirivez-trades-page')!, `${page + 1} / ${pages}`);
    const names = new Map(accounts.map(({ key, name }) => [key, name]));
    const shown = found.rows.slice(page * pageSize, (page + 1) * pageSize);
    render(
      shown.map(row => executionLine(row, contractName, names.get(row.accountKey))),
      $('zirivez-trades-rows')!,
    );
  }

  /** True when the offered accounts have changed. */
  function syncOptions(): boolean {
    const now = context();
    if (now.token !== token) {
      token = now.token;
      query.forget();
      form.forgetAccounts();
      isEdited = false;
    }
    const change = form.offer(now);
    if (change === 'first') query.forget();
    return change !== undefined;
  }

  function apply(): void {
    syncOptions();
    isEdited = false;
    page = 0;
    query.start(form.chosen());
    draw();
  }

  function turn(pages: number): void {
    page += pages;
    draw();
    dialog.querySelector('.table-scroll')!.scrollTop = 0;
  }

  $('zirivez-trades-filters')!.addEventListener('submit', event => {
    event.preventDefault();
    apply();
  });
  previous.addEventListener('click', () => turn(-1));
  next.addEventListener('click', () => turn(1));
  // The event comes late: the dialog may be open again.
  dialog.addEventListener('close', () => dialog.open || query.stop());

  return {
    open(): void {
      if (!context().accounts.length) return;
      if (!dialog.open) {
        dialog.showModal();
        apply();
      }
      dialog.ownerDocument.defaultView?.focus();
    },
    /** Follows the accounts and the executions of the running session. */
    sync(): void {
      if (!dialog.open) return;
      const hasChanged = syncOptions();
      const { accounts, session } = context();
      if (!query.hasRun() && accounts.length && !isEdited) apply();
      else if (hasChanged || session?.trades !== drawnSession) draw();
    },
  };
}
