/*
 * Keeps the trader's own targets for each instrument and runs the dialog that edits them. A shared
 * choice per storage key is made on first use and kept in `known`; `settingsFor` answers from it
 * at once, and values that arrive later are told by `changed`. Opening the dialog ties `editor` to
 * the instrument of that moment and fills the draft; applying reads the fields, lets the draft
 * work out what changed and hands that to the choice. `update` redraws the button and the open
 * dialog, and bars applying once another instrument is shown.
 */
import type { Contract } from '../../../feeds/types';
import { changedMeanwhile, createDraft } from '../../../shell/draft';
import { guard } from '../../../shell/guard';
import type { Lookup } from '../../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../../shell/paint';
import type { Settings } from '../../../shell/settings';
import { createSharedChoice, type SharedChoice } from '../../../shell/shared-choice';
import { sameJson } from '../../../shell/values/same-json';
import type { PassGrades } from '../../grades/types';
import type { JournalTargets, TradeSide } from '../types';
import { targetResult } from './target-texts';
import { journalUsdPerPoint, roundedNumber, targetFrom } from './targets';

/** What the dialog of the trader's targets needs. */
export interface TargetNeeds {
  $: Lookup;
  /** Its own: the targets of an instrument are read when it is first shown. */
  settings: Settings;
  contract(): Contract | undefined;
  /** Asks for a panel pass. */
  refresh(): void;
  /** Other targets hold from now on. */
  changed(): void;
}

/** The trader's own targets, by instrument and side. */
export interface TargetStore {
  /** Answers at once: stored targets that are still being read are told by `changed`. */
  settingsFor(contract: Contract | undefined): JournalTargets;
  /** The dialog is shown. */
  readonly open: boolean;
  /** Draws the button and the open dialog from what a pass made of the targets. */
  update(contract: Contract | undefined, rewardRisk: number, previews: PassGrades['previews']): void;
}

const sides = [
  { side: 1, name: 'long', label: 'Long' },
  { side: -1, name: 'short', label: 'Short' },
] as const satisfies readonly { side: TradeSide; name: keyof JournalTargets; label: string }[];

/**
 * Every caller without an instrument gets this same object, so it must not be written to.
 */
const automatic: JournalTargets = {};

function storageKey(contract: Contract | undefined): string | undefined {
  // The first identifier that isn't empty names the entry. A contract without one has no key, and
  // its targets can't be kept.
  const id = contract?.id || contract?.conId || contract?.name;
  return id ? `marketJournalTargetsV1:${id}` : undefined;
}

/**
 * What was stored may have another shape than expected. Each side is read by itself, so an
 * unusable long target doesn't cost a good short one.
 */
function parseTargets(stored: unknown): JournalTargets {
  const targets: JournalTargets = {};
  for (const { name } of sides) {
    const { value, unit } = (stored as Partial<Record<string, Record<string, unknown>>> | null)?.[name] ?? {};
    const target = targetFrom(value, unit);
    if (target) targets[name] = target;
  }
  return targets;
}

/** Connects the dialog in which the trader replaces the journal's targets. The stop stays the journal's own. */
export function setupJournalTargets({ $, settings, contract, refresh, changed }: TargetNeeds): TargetStore {
  const part = (name: string) => $(`market-tp-sl-${name}`)!;
  const dialog = $<HTMLDialogElement>('market-tp-sl-dialog')!;
  const apply = $<HTMLButtonElement>('market-tp-sl-apply')!;
  const status = part('status');
  const fields = sides.map(each => ({
    ...each,
    input: $<HTMLInputElement>(`market-tp-sl-${each.name}`)!,
    unit: $<HTMLSelectElement>(`market-tp-sl-${each.name}-unit`)!,
    result: part(`${each.name}-result`),
  }));
  const known = new Map<string, SharedChoice<JournalTargets>>();
  /** The instrument that is being edited, and whether its fields hold what isn't applied. */
  let editor: { key?: string; edited: boolean } | undefined;
  // Belongs to the store and not to `editor`, so a dialog that is closed and reopened during a
  // save can't start a second one.
  let saving = false;

  function say(text: string): void {
    paintText(status, text);
    paintHidden(status, !text);
  }

  const draft = createDraft<JournalTargets>({
    read: () =>
      Object.fromEntries(fields.map(({ name, input, unit }) => [name, targetFrom(input.value, unit.value)])),
    fill(targets) {
      for (const { name, input, unit } of fields) {
        // A name that is present but undefined empties its field, while a missing name leaves the
        // field alone. A partial fill thus keeps what is typed on the other side.
        if (!(name in targets)) continue;
        const target = targets[name];
        input.value = target ? String(target.value).replace('.', ',') : '';
        input.setCustomValidity('');
        unit.value = target?.unit ?? 'points';
      }
    },
  });
  // Names both sides even when they are undefined. `fill` skips missing names, so without this a
  // removed target would stay in its field.
  const bothSides = ({ long, short }: JournalTargets): JournalTargets => ({ long, short });

  function choiceFor(key: string): SharedChoice<JournalTargets> {
    const found = known.get(key);
    if (found) return found;
    const choice = createSharedChoice(settings, {
      name: 'targets',
      key,
      parse: parseTargets,
      changed(targets, before) {
        // Equal values end here, so they cause no redraw. Below, the draft follows only the
        // instrument being edited, and `changed` is called only for the one that is current now.
        if (sameJson(targets, before)) return;
        if (editor?.key === key) draft.follow(bothSides(targets));
        if (storageKey(contract()) === key) changed();
      },
    });
    // The choice is entered before the restore is asked for, and the restore isn't awaited: the
    // caller gets the present value, and later calls find the same choice.
    known.set(key, choice);
    void guard('targets', settings.restore);
    return choice;
  }

  function settingsFor(asked: Contract | undefined): JournalTargets {
    const key = storageKey(asked);
    return key === undefined ? automatic : choiceFor(key).value;
  }

  // Undefined means that a field can't be read, an empty object that both sides are automatic. The
  // first bad field ends the reading and shows its own message.
  function readFields(): JournalTargets | undefined {
    const targets: JournalTargets = {};
    for (const { name, label, input, unit } of fields) {
      if (!input.value.trim()) continue;
      const target = targetFrom(input.value, unit.value);
      if (!target) {
        input.setCustomValidity(`Saisis un TP ${label} positif.`);
        input.reportValidity();
        return undefined;
      }
      targets[name] = target;
    }
    return targets;
  }

  async function save(): Promise<void> {
    // The dialog can be closed or reopened while the storage is being written, which replaces
    // `editor`; this keeps the one that the save began with.
    const own = editor;
    const key = own?.key;
    // The instrument is compared again because it may have changed since the last `update` set the
    // button.
    if (!own || key === undefined || key !== storageKey(contract()) || saving) return;
    const targets = readFields();
    if (!targets) return;
    const choice = choiceFor(key);
    const changes = draft.changes(bothSides(choice.value));
    // When the draft gives no changes to apply, nothing is written and the fields stay as typed.
    if (!changes) return say(changedMeanwhile);
    // Cleared before the wait, so an `update` during the save can already show the results of the
    // applied targets.
    own.edited = false;
    saving = true;
    apply.disabled = true;
    say(targets.long || targets.short ? 'Cibles appliquées.' : 'Mode automatique rétabli.');
    // Only the changed sides are laid over the present value: a new long target keeps the short
    // one, and a side that is undefined in `changes` is cleared.
    const isStored = await choice.change({ ...choice.value, ...changes });
    // The targets hold either way. The notice is shown only in the dialog that started the save,
    // not in one opened since.
    if (!isStored && editor === own)
      say('Cibles appliquées pour cette session. Sauvegarde locale indisponible.');
    // Must come before the refresh, since `update` reads it to enable the button again.
    saving = false;
    refresh();
  }

  $('market-tp-sl-button')!.addEventListener('click', () => {
    if (dialog.open) return;
    const current = contract();
    editor = { key: storageKey(current), edited: false };
    // `editor` is set first: asking for the targets may start their reading, and those that arrive
    // later reach the draft only if `editor` has their key.
    draft.open(bothSides(settingsFor(current)));
    say(editor.key ? '' : 'Sélectionne un instrument pour configurer ses cibles.');
    apply.disabled = !editor.key || saving;
    dialog.showModal();
    refresh();
  });
  dialog.addEventListener('close', () => {
    // Targets that arrive after closing find no editor, so they no longer touch the fields.
    editor = undefined;
  });
  part('form').addEventListener('input', ({ target }) => {
    if (editor) editor.edited = true;
    // A custom error stays on a field until it is cleared, even if the new text is right, and
    // would keep the form invalid.
    if (target instanceof HTMLInputElement) target.setCustomValidity('');
    say('Modifications à appliquer.');
    // The results were worked out for the applied targets and no longer fit what is typed.
    for (const { result } of fields) paintText(result, '');
  });
  part('form').addEventListener('submit', event => {
    // The browser's own submission is stopped, so the dialog stays open and can show how the save
    // went.
    event.preventDefault();
    void save();
  });

  function sideText(
    { side, name }: (typeof sides)[number],
    shown: Contract | undefined,
    previews: PassGrades['previews'],
  ): string {
    const target = settingsFor(shown)[name];
    if (!target) return 'TP automatique';
    // An amount in dollars can't be turned into a price without the value of a point, so this
    // reason comes before that of a missing preview.
    if (target.unit === 'usd' && !journalUsdPerPoint(shown))
      return 'La valeur du point en dollars US est indisponible pour ce contrat.';
    const preview = previews?.[side];
    return preview ? targetResult(preview, shown) : 'En attente de cotation et de bougies clôturées.';
  }

  return {
    settingsFor,
    get open() {
      return dialog.open;
    },
    update(shown, rewardRisk, previews) {
      const targets = settingsFor(shown);
      // The button is drawn on each call, even while the dialog is closed.
      paintAttribute(part('button'), 'data-custom', String(Boolean(targets.long || targets.short)));
      if (!dialog.open || !editor) return;
      const isSame = editor.key === storageKey(shown);
      apply.disabled = !editor.key || !isSame || saving;
      const name = shown?.name || shown?.id;
      paintText(part('context'), name ? `${name} · R/R visé ${roundedNumber(rewardRisk)}:1` : '');
      if (!isSame) say('Instrument changé. Ferme la fenêtre et rouvre TP/SL pour modifier ses cibles.');
      // Results are hidden while the fields hold something that isn't applied, or when they belong
      // to another instrument than the one shown.
      const isHidden = !isSame || editor.edited;
      for (const field of fields) paintText(field.result, isHidden ? '' : sideText(field, shown, previews));
    },
  };
}
