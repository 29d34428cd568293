/*
 * Keeps the trader's own alert rules in step between storage, the list on the page, the edit form
 * and the evaluator that watches markets. Changes from the form, the checkboxes and the delete
 * buttons go through `commit`, which hands an update function to the shared value. `follow` then
 * takes over what is stored, redraws the list and primes the changed rules, so an edit does not
 * itself raise an alert. The form works on a draft, which lets changes stored by another window
 * merge with what is being typed. The markup must already hold the elements that are looked up by
 * id and by field name.
 */
import { html, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import type { MarketState } from '../../feeds/types';
import { changedMeanwhile, createDraft } from '../../shell/draft';
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { createSharedValue } from '../../shell/shared-value';
import { describeConditions, keepRules, readCompositeRules, withRule } from './composite-rules';
import { createCompositeAlertEvaluator, type RuleListener } from './observer';
import { createConditionEditor } from './row-editor';
import type { CompositeAlertRule } from './types';

type Rules = readonly CompositeAlertRule[];

/** What the form holds of a rule. Without conditions it begins with one row. */
interface RuleParts extends Pick<CompositeAlertRule, 'name' | 'mode' | 'pin'> {
  conditions: CompositeAlertRule['conditions'] | undefined;
}

/**
 * What the form starts from for a new rule. The undefined `conditions` make `fill` clear the
 * editor and add one default row.
 */
const blankRule: RuleParts = { name: '', mode: 'both', pin: true, conditions: undefined };
/**
 * A rule stored without `pin` counts as pinned, the same reading that `pinnedRuleIds` uses. Both
 * must agree, or the form would show something else than the log does.
 */
const partsOf = ({ name, mode, pin, conditions }: CompositeAlertRule): RuleParts => ({
  name,
  mode,
  pin: pin !== false,
  conditions,
});

/** What the trader's own alerts need. */
export interface CompositeAlertCallbacks<Token> {
  /** The markets on which a changed rule begins anew. */
  activeStates(): MarketState[];
  onAlert: RuleListener<CompositeAlertRule, Token>;
  onEnd(state: MarketState, token: Token, time: number): void;
  onRulesChanged(): void;
}

/** Runs the section in which the trader writes alerts of his own, and watches them. */
export function setupCompositeAlerts<Token>(area: StorageArea, callbacks: CompositeAlertCallbacks<Token>) {
  const count = $('composite-alert-count')!;
  const create = $<HTMLButtonElement>('composite-alert-create')!;
  const list = $('composite-alert-list')!;
  const form = $<HTMLFormElement>('composite-alert-form')!;
  const submit = form.querySelector<HTMLButtonElement>('[type=submit]')!;
  const status = $('composite-alert-status')!;
  // The cast is unchecked: a name missing from the form gives null here and fails at the first use
  // of the field.
  const field = <Kind extends HTMLElement>(name: string) => form.elements.namedItem(name) as unknown as Kind;
  const name = field<HTMLInputElement>('name');
  const mode = field<HTMLSelectElement>('mode');
  const pin = field<HTMLInputElement>('pin');
  const editor = createConditionEditor($('composite-alert-conditions')!);
  // The name is trimmed here, so a name of blanks becomes empty and `save` refuses it.
  const read = () => ({
    name: name.value.trim(),
    mode: mode.value as CompositeAlertRule['mode'],
    pin: pin.checked,
    conditions: editor.read(),
  });
  const draft = createDraft<RuleParts>({
    read,
    fill(parts) {
      if (parts.name !== undefined) name.value = parts.name;
      if (parts.mode) mode.value = parts.mode;
      if (parts.pin !== undefined) pin.checked = parts.pin;
      // A missing key and an undefined value differ: without the key the rows stay as they are,
      // while `conditions: undefined` empties the editor and adds one row to begin with.
      if (!('conditions' in parts)) return;
      editor.reset(parts.conditions);
      if (!parts.conditions) editor.append();
    },
  });

  const evaluate = createCompositeAlertEvaluator(callbacks.onAlert, callbacks.onEnd);
  const stored = createSharedValue(area, 'zirivezCompositeAlerts', readCompositeRules, () => follow());
  let rules: Rules = [];
  // Undefined while the form writes a new rule. It stays set after the form is hidden, which is
  // why `follow` also looks at `form.hidden`.
  let editedId: string | undefined;
  let saving = false;

  // Gives undefined both for a new rule and for one that has since been deleted; `save` tells the
  // two apart by `editedId`.
  const editedRule = () => rules.find(({ id }) => id === editedId);

  /** Takes over the rules as they are stored now, whichever window changed them. */
  function follow(): void {
    const before = rules;
    // `keepRules` hands back the old object for a rule that has not changed, and the old list
    // itself when nothing has. The identity checks below rest on that, and so does the evaluator's
    // memory, which is keyed by the rule object.
    rules = keepRules(before, stored.value);
    if (rules === before) return;
    const edited = editedRule();
    // A form that is open on this rule takes in the stored version. If the rule is gone, the form
    // stays as it is and `save` reports it.
    if (edited && !form.hidden) draft.follow(partsOf(edited));
    draw();
    callbacks.onRulesChanged();
    // New and edited rules are new objects. They are primed on the active markets, so a rule that
    // already holds is noted as true and alerts only after it has turned false and true again. In
    // a replay the time is that of the replay, not the clock.
    const changed = rules.filter(rule => !before.includes(rule));
    for (const state of callbacks.activeStates())
      evaluate(state, changed, state.replayTime ?? Date.now(), true);
  }

  /** Stores a change of the rules; false when that isn't possible now. */
  async function commit(update: (rules: Rules) => Rules): Promise<boolean> {
    // A second change during a running one is dropped, not queued, and leaves the status text
    // alone.
    if (saving) return false;
    saving = submit.disabled = true;
    let done = true;
    try {
      // A failure of the store ends as `false` and a message, so callers need no catch of their
      // own and the flag below is reset either way.
      await stored.commit(update);
    } catch {
      done = false;
    }
    saving = submit.disabled = false;
    status.textContent = done ? 'Alertes enregistrées.' : 'Enregistrement impossible. Réessaie.';
    return done;
  }

  function openForm(rule?: CompositeAlertRule): void {
    editedId = rule?.id;
    draft.open(rule ? partsOf(rule) : blankRule);
    submit.textContent = rule ? 'Enregistrer les modifications' : 'Enregistrer l’alerte';
    status.textContent = '';
    form.hidden = false;
    name.focus();
  }

  async function save(): Promise<void> {
    const typed = read();
    if (!typed.name) {
      status.textContent = 'Indique un nom pour cette alerte.';
      name.focus();
      return;
    }
    const edited = editedRule();
    // The form was opened on a stored rule that is no longer in the list.
    const isGone = editedId !== undefined && !edited;
    const changes = edited && draft.changes(partsOf(edited));
    // After a deletion elsewhere the first submit only shows the notice and forgets the id;
    // submitting again stores the typed rule under a new id. A falsy answer from `draft.changes`
    // gets the same notice, but keeps the id.
    if (isGone || (edited && !changes)) {
      // What another window has deleted comes back only as a new rule.
      if (isGone) editedId = undefined;
      status.textContent = changedMeanwhile;
      return;
    }
    // Chosen outside the update function, so that the lookup in `before` and the stored rule use
    // the same id.
    const id = editedId ?? crypto.randomUUID();
    const before = (known: Rules) => known.find(rule => rule.id === id);
    // Later spreads win. A new rule consists of the typed values, as `before` finds nothing. For
    // an existing rule the stored values cover the typed ones, and then just what `draft.changes`
    // returned goes on top: if that is `{ name }`, a mode changed in another window survives.
    // `withRule` keeps the stored `enabled` when it replaces a rule.
    if (await commit(known => withRule(known, { id, enabled: true, ...typed, ...before(known), ...changes })))
      form.hidden = true;
  }

  function toggle({ id, enabled }: CompositeAlertRule, box: HTMLInputElement): void {
    // The box changes once the rule has.
    box.checked = enabled;
    // The new state comes from the rule as it was drawn, not from the box, which has just been set
    // back. If storing fails, the box therefore still shows the stored state.
    void commit(known => known.map(rule => (rule.id === id ? { ...rule, enabled: !enabled } : rule)));
  }

  async function remove(id: string): Promise<void> {
    // `editedId` is compared after the commit, so a form opened on this rule in the meantime
    // closes too. A failed deletion leaves it open.
    if ((await commit(known => known.filter(rule => rule.id !== id))) && editedId === id) form.hidden = true;
  }

  function draw(): void {
    count.textContent = rules.length ? ` · ${rules.length}` : '';
    const item = (rule: CompositeAlertRule) => html`<li>
      <input type="checkbox" aria-label=${`Activer ${rule.name}`} autocomplete="off" .checked=${rule.enabled}
        @change=${({ target }: Event) => toggle(rule, target as HTMLInputElement)}>
      <strong>${rule.name}</strong>
      <button type="button" @click=${() => openForm(rule)}>Modifier</button>
      <button type="button" @click=${() => remove(rule.id)}>Supprimer</button>
      <p class="detail">${describeConditions(rule.conditions)}</p>
    </li>`;
    // Keyed by id, so the elements of a list item stay with their rule when others are added or
    // removed.
    render(
      repeat(rules, ({ id }) => id, item),
      list,
    );
  }

  create.addEventListener('click', () => openForm());
  $('composite-alert-add')!.addEventListener('click', () => editor.append());
  $('composite-alert-cancel')!.addEventListener('click', () => {
    form.hidden = true;
  });
  form.addEventListener('submit', event => {
    event.preventDefault();
    void save();
  });
  // A failed read shows a message; the button for new alerts is enabled in both cases, once the
  // read has settled.
  void stored
    .load()
    .catch(() => {
      status.textContent = 'Impossible de lire les alertes enregistrées.';
    })
    .then(() => {
      create.disabled = false;
    });

  return {
    /** Looks at the rules on a market; `prime` only notes how they stand. */
    observe: (state: MarketState, time: number, prime?: boolean) => evaluate(state, rules, time, prime),
    /** The rules whose alerts stay at the top of the log. */
    pinnedRuleIds: () => rules.filter(rule => rule.pin !== false).map(({ id }) => id),
    // Includes rules that are switched off. The set is built anew at each call, so it does not
    // follow later changes.
    ruleIds: (): ReadonlySet<string> => new Set(rules.map(({ id }) => id)),
  };
}
