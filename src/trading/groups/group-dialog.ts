import { html, render } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import type { AccountKey } from '../accounts/account-key';
import { draftRatio, type GroupDraft, judgeDraft, settleDraft } from './group-draft';
import { groupedReadiness } from './linked-group';
import { storedRatios, validRatio } from './ratios';
import type { GroupContext, GroupedAccount, LinkedGroup } from './types';

/** What the dialog does to the panel. */
export interface GroupDialogActions {
  arm(group: LinkedGroup): void;
  leave(): void;
  /** The ticked accounts have changed, or the dialog has opened or closed. */
  changed(): void;
  saveRatios(ratios: Record<AccountKey, number>): void;
  /** The risk dialog holds only while `valid` says yes. */
  openRisk(key: AccountKey, valid: () => boolean): void;
}

/** The dialog "Multi-comptes": the accounts of a group, its leader and the ratios of the followers. */
export function createGroupDialog(context: GroupContext, actions: GroupDialogActions) {
  const dialog = $<HTMLDialogElement>('ibkr-multi-accounts')!;
  const list = $('ibkr-multi-choices')!;
  const leader = $<HTMLSelectElement>('ibkr-multi-leader')!;
  const apply = $<HTMLButtonElement>('ibkr-multi-apply')!;
  const disable = $<HTMLButtonElement>('ibkr-multi-disable')!;
  const remembered = new Map<AccountKey, number>();
  let draft: GroupDraft = { ticked: [], typed: new Map() };
  let openings = 0;

  function judge() {
    const accounts = context.accounts();
    draft = settleDraft(draft, accounts, context.chartAccount());
    const readiness = groupedReadiness(draft.ticked, accounts, context.market()?.contract, context.brokers);
    return { accounts, ...judgeDraft(draft, remembered, accounts.length, readiness) };
  }

  function tick(key: AccountKey, ticked: boolean): void {
    draft.ticked = [...draft.ticked.filter(other => other !== key), ...(ticked ? [key] : [])];
    actions.changed();
  }

  function type(key: AccountKey, field: HTMLInputElement): void {
    draft.typed.set(key, field.validity.valid ? Math.round(field.valueAsNumber * 100) : Number.NaN);
    draw();
  }

  function row({ key, label, available }: GroupedAccount) {
    const ticked = draft.ticked.includes(key);
    const opening = openings;
    return html`<div class="linked-account">
      <label><input type="checkbox" .checked=${live(ticked)} ?disabled=${!available && !ticked}
        @change=${(event: Event) => tick(key, (event.target as HTMLInputElement).checked)}> ${label}</label>
      <label>Ratio <input type="number" min="0.01" step="0.01" required data-key=${key} aria-label="Ratio · ${label}"
        ?disabled=${!ticked || key === draft.leader || context.operations.busy()}
        @input=${(event: Event) => type(key, event.target as HTMLInputElement)}> ×</label>
      <button type="button" aria-label="Gestion du risque · ${label}"
        @click=${() => actions.openRisk(key, () => dialog.open && opening === openings)}>Gestion du risque</button>
    </div>`;
  }

  function draw(): void {
    if (!dialog.open) return;
    const { accounts, ready, message } = judge();
    const busy = context.operations.busy();
    render(
      repeat(accounts, ({ key }) => key, row),
      list,
    );
    for (const field of list.querySelectorAll<HTMLInputElement>('[data-key]')) {
      const ratio = draftRatio(draft, remembered, field.dataset.key!);
      const isTyping = field === document.activeElement && !field.disabled;
      if (!isTyping) field.value = validRatio(ratio) ? String(ratio / 100) : '';
    }
    const selected = accounts.filter(({ key }) => draft.ticked.includes(key));
    render(
      selected.map(({ key, label }) => html`<option value=${key}>${label}</option>`),
      leader,
    );
    if (leader.value !== draft.leader) leader.value = draft.leader ?? '';
    leader.disabled = !draft.leader || busy;
    apply.disabled = !ready || busy;
    disable.disabled = !context.state.current() || busy;
    paintText($('ibkr-multi-message')!, message);
  }

  $('ibkr-multi')!.addEventListener('click', () => {
    if (dialog.open) return;
    const group = context.state.current();
    const chart = context.chartAccount();
    draft = {
      ticked: [...(group?.keys ?? (chart ? [chart] : []))],
      leader: group?.leader ?? chart,
      typed: new Map(),
    };
    openings++;
    dialog.showModal();
    actions.changed();
  });
  dialog.addEventListener('close', actions.changed);
  leader.addEventListener('change', () => {
    draft.leader = leader.value;
    draw();
  });
  apply.addEventListener('click', () => {
    if (!dialog.open || context.operations.busy() || !judge().ready) return;
    const ratios = new Map(draft.ticked.map(key => [key, draftRatio(draft, remembered, key)]));
    for (const [key, ratio] of ratios) if (key !== draft.leader) remembered.set(key, ratio);
    actions.saveRatios(Object.fromEntries(remembered));
    dialog.close();
    actions.arm({
      keys: draft.ticked,
      leader: draft.leader!,
      ratios,
      connections: Object.fromEntries(context.brokers.map(broker => [broker.broker, broker.connection()])),
    });
  });
  disable.addEventListener('click', () => {
    dialog.close();
    actions.leave();
  });

  return {
    draw,
    ticked: () => (dialog.open ? draft.ticked : undefined),
    restoreRatios(stored: unknown): void {
      for (const [key, ratio] of storedRatios(stored)) if (!remembered.has(key)) remembered.set(key, ratio);
      draw();
    },
  };
}
