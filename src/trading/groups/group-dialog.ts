import { html, render } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { changedMeanwhile, createDraft } from '../../shell/draft';
import { counted } from '../../shell/french';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import type { AccountKey } from '../accounts/account-key';
import { groupedReadiness } from './linked-group';
import { leaderRatio, storedRatios, validRatio } from './ratios';
import type { GroupContext, GroupedAccount, LinkedGroup } from './types';

/** What the dialog does to the panel. */
export interface GroupDialogActions {
  arm(group: LinkedGroup): void;
  leave(): void;
  /** The ticked accounts have changed, or the dialog has opened or closed. */
  changed(): void;
  /** Takes only the ratios that the trader has changed. */
  saveRatios(ratios: Readonly<Record<AccountKey, number>>): void;
  /** The risk dialog holds only while `valid` says yes. */
  openRisk(key: AccountKey, valid: () => boolean): void;
}

/** What the trader has chosen in the open dialog. */
interface GroupDraft {
  /** In the order in which they were ticked. */
  ticked: AccountKey[];
  leader?: AccountKey;
  /** As the fields show them; not a number while a field is invalid. Each opening of the dialog has its own. */
  ratios: Map<AccountKey, number>;
}

/** The dialog "Multi-comptes": the accounts of a group, its leader and the ratios of the followers. */
export function createGroupDialog(context: GroupContext, actions: GroupDialogActions) {
  const dialog = $<HTMLDialogElement>('ibkr-multi-accounts')!;
  const list = $('ibkr-multi-choices')!;
  const leader = $<HTMLSelectElement>('ibkr-multi-leader')!;
  const apply = $<HTMLButtonElement>('ibkr-multi-apply')!;
  const disable = $<HTMLButtonElement>('ibkr-multi-disable')!;
  /** The ratios of all windows, as they are stored. */
  let stored: Readonly<Record<AccountKey, number>> = {};
  let draft: GroupDraft = { ticked: [], ratios: new Map() };
  const ratioDraft = createDraft<Record<AccountKey, number>>({
    read: () => Object.fromEntries(draft.ratios),
    fill(ratios) {
      for (const [key, ratio] of Object.entries(ratios)) draft.ratios.set(key, ratio ?? leaderRatio);
    },
  });
  let notice = '';

  /** The followers' ratios in the armed group, which keeps its own. */
  function armed(): Readonly<Record<AccountKey, number>> {
    const { ratios = [], leader: leading } = context.state.current() ?? {};
    return Object.fromEntries([...ratios].filter(([key]) => key !== leading));
  }

  const ratioOf = (key: AccountKey) =>
    key === draft.leader ? leaderRatio : (draft.ratios.get(key) ?? leaderRatio);

  /** Drops the accounts that are gone and keeps the leader among the ticked ones. Says why they can't be armed. */
  function settle(accounts: readonly GroupedAccount[]): string | undefined {
    const listed = accounts.map(({ key }) => key);
    const ticked = draft.ticked.filter(key => listed.includes(key));
    const leader = [draft.leader, context.chartAccount(), ...listed].find(key => key && ticked.includes(key));
    draft = { ...draft, ticked, leader };
    const unready = groupedReadiness(ticked, accounts, context.market()?.contract, context.brokers);
    if (unready) return unready;
    if (!ticked.every(key => validRatio(ratioOf(key))))
      return 'Indique un ratio positif pour chaque compte suiveur.';
    if (accounts.length < 2) return 'Connecte au moins deux comptes pour activer le groupe.';
    if (ticked.length < 2) return 'Coche au moins deux comptes.';
  }

  function tick(key: AccountKey, ticked: boolean): void {
    notice = '';
    draft.ticked = [...draft.ticked.filter(other => other !== key), ...(ticked ? [key] : [])];
    actions.changed();
  }

  function type(key: AccountKey, field: HTMLInputElement): void {
    notice = '';
    draft.ratios.set(key, field.validity.valid ? Math.round(field.valueAsNumber * 100) : Number.NaN);
    draw();
  }

  function row({ key, label, available }: GroupedAccount) {
    const ticked = draft.ticked.includes(key);
    const { ratios } = draft;
    return html`<div class="linked-account">
      <label><input type="checkbox" .checked=${live(ticked)} ?disabled=${!available && !ticked}
        @change=${(event: Event) => tick(key, (event.target as HTMLInputElement).checked)}> ${label}</label>
      <label>Ratio <input type="number" min="0.01" step="0.01" required data-key=${key} aria-label="Ratio · ${label}"
        ?disabled=${!ticked || key === draft.leader || context.operations.busy()}
        @input=${(event: Event) => type(key, event.target as HTMLInputElement)}> ×</label>
      <button type="button" aria-label="Gestion du risque · ${label}"
        @click=${() => actions.openRisk(key, () => dialog.open && ratios === draft.ratios)}>Gestion du risque</button>
      <small class="detail" ?hidden=${available}>Ce compte ne peut pas envoyer d’ordre d’entrée maintenant.</small>
    </div>`;
  }

  function draw(): void {
    if (!dialog.open) return;
    const accounts = context.accounts();
    const refusal = settle(accounts);
    const busy = context.operations.busy();
    render(
      repeat(accounts, ({ key }) => key, row),
      list,
    );
    for (const field of list.querySelectorAll<HTMLInputElement>('[data-key]')) {
      const ratio = ratioOf(field.dataset.key!);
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
    apply.disabled = Boolean(refusal) || busy;
    disable.disabled = !context.state.current() || busy;
    paintText(
      $('ibkr-multi-message')!,
      notice || refusal || `${counted(draft.ticked.length, 'compte coché')}.`,
    );
  }

  $('ibkr-multi')!.addEventListener('click', () => {
    if (dialog.open) return;
    const group = context.state.current();
    const chart = context.chartAccount();
    const ticked = [...(group?.keys ?? (chart ? [chart] : []))];
    draft = { ticked, leader: group?.leader ?? chart, ratios: new Map() };
    ratioDraft.open({ ...stored, ...armed() });
    notice = '';
    dialog.showModal();
    actions.changed();
  });
  dialog.addEventListener('close', actions.changed);
  leader.addEventListener('change', () => {
    draft.leader = leader.value;
    draw();
  });
  apply.addEventListener('click', () => {
    if (!dialog.open || context.operations.busy() || settle(context.accounts())) return;
    // Only what is stored can come from another window: a group's ratio may never have been.
    const changes = ratioDraft.changes({ ...armed(), ...stored });
    if (!changes) {
      notice = changedMeanwhile;
      draw();
      return;
    }
    const ratios = new Map(draft.ticked.map(key => [key, ratioOf(key)]));
    const chosen = [...ratios].filter(([key]) => key !== draft.leader && key in changes);
    stored = { ...stored, ...Object.fromEntries(chosen) };
    actions.saveRatios(Object.fromEntries(chosen));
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
    /** Takes over the stored ratios: at the start, and when another window has changed them. */
    adoptRatios(next: unknown): void {
      stored = Object.fromEntries(storedRatios(next));
      if (dialog.open) ratioDraft.follow({ ...stored, ...armed() });
      draw();
    },
  };
}
