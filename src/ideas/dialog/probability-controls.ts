/*
 * Binds the form of the probability policy to a stored value that all windows share. An edit goes
 * from the form through the draft into storage; the shared value's callback then updates the local
 * policy, redraws the form and tells the caller. The returned reader gives that local policy, so
 * it answers at once, even before the stored one has loaded.
 */
import { audioNumber, entryShare } from '../../journal/formats';
import {
  historicalMinimum,
  probabilityDefaults,
  probabilitySettings,
} from '../../journal/sizing/trade-probability';
import type { ProbabilityPolicy } from '../../journal/sizing/types';
import { changedMeanwhile, createDraft } from '../../shell/draft';
import type { StorageArea } from '../../shell/host';
import type { Lookup } from '../../shell/lookup';
import { createSharedValue } from '../../shell/shared-value';

/** Where the probability policy is stored. */
export const probabilitySettingsKey = 'tradeIdeaProbabilityPolicy';

/**
 * These names are both keys of the policy and names of form fields, which is what lets read and
 * fill treat them alike.
 */
const numbers = ['minimum', 'edge', 'commission', 'slippage'] as const;

/**
 * The minimum is held in percent and divided by 100 for entryShare: 36 becomes 0.36. The edge is
 * shown as it is, in points.
 */
function noteOf({ mode, minimum, edge }: ProbabilityPolicy): string {
  const rule =
    mode === 'adaptive'
      ? `Adaptatif : maximum du seuil choisi et de l’équilibre TP/SL après frais + ${audioNumber(edge)} points de %. Un score conservateur positif est aussi requis.`
      : `Exploration : fréquence minimale ${entryShare(minimum / 100)}. Une idée sous l’équilibre TP/SL est signalée et demande une revue avant l’envoi. Les cas ouverts ou ambigus restent dans le dénominateur.`;
  return `${rule} Minimum ${historicalMinimum} entrées.`;
}

/** Lets the trader set the policy of all his windows, and gives its reader. `changed` hears of real changes only. */
export function setupProbabilityControls(
  get: Lookup,
  storage: StorageArea,
  changed: () => void,
): () => ProbabilityPolicy {
  // On a page without this form the defaults apply and storage is never read.
  const form = get<HTMLFormElement>('trade-idea-probability-settings');
  if (!form) return () => probabilityDefaults;
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  const note = get('trade-idea-probability-note')!;
  let policy = probabilitySettings(undefined);
  const shared = createSharedValue(storage, probabilitySettingsKey, probabilitySettings, () => {
    if (JSON.stringify(shared.value) === JSON.stringify(policy)) return;
    // Set before drawing and announcing, so that a listener which calls the reader already gets
    // the new policy.
    policy = shared.value;
    draw();
    changed();
  });

  const draft = createDraft<ProbabilityPolicy>({
    read: () => ({
      ...(Object.fromEntries(numbers.map(name => [name, field(name).valueAsNumber])) as Record<
        (typeof numbers)[number],
        number
      >),
      mode: field('mode').value as ProbabilityPolicy['mode'],
      strict: field('strict').checked,
    }),
    // The type of the value picks the property: a boolean sets a checkbox, anything else becomes
    // the text of a field.
    fill(parts) {
      for (const [name, value] of Object.entries(parts))
        if (typeof value === 'boolean') field(name).checked = value;
        else field(name).value = String(value);
    },
  });

  function draw(): void {
    draft.follow(policy);
    field('edge').disabled = policy.mode !== 'adaptive';
    note.textContent = noteOf(policy);
  }

  // The change is merged into the shared value as it stands then, so settings that it doesn't name
  // keep what another window chose. The result goes through probabilitySettings before it is
  // stored.
  function choose(change: Partial<ProbabilityPolicy>): void {
    void shared.change(before => probabilitySettings({ ...before, ...change }));
  }

  for (const type of ['change', 'submit'])
    form.addEventListener(type, event => {
      // Keeps the browser from submitting the form and leaving the page.
      event.preventDefault();
      // With an invalid field nothing is stored, and the browser shows what is wrong.
      if (!form.reportValidity()) return;
      const changes = draft.changes(policy);
      if (changes) choose(changes);
      else note.textContent = changedMeanwhile;
    });
  get('trade-idea-probability-reset')!.addEventListener('click', () => {
    draft.open(probabilityDefaults);
    choose(probabilityDefaults);
  });
  draft.open(policy);
  draw();
  // A failed load is ignored: the initial policy stays in use.
  shared.load().catch(() => {});
  return () => policy;
}
