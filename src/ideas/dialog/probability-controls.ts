import { audioNumber, entryShare } from '../../journal/formats';
import {
  historicalMinimum,
  probabilityDefaults,
  probabilitySettings,
} from '../../journal/sizing/trade-probability';
import type { ProbabilityPolicy } from '../../journal/sizing/types';
import type { StorageArea } from '../../shell/host';
import type { Lookup } from '../../shell/lookup';
import { createSharedValue } from '../../shell/shared-value';

/** Where the probability policy is stored. */
export const probabilitySettingsKey = 'tradeIdeaProbabilityPolicy';

const numbers = ['minimum', 'edge', 'commission', 'slippage'] as const;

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
  const form = get<HTMLFormElement>('trade-idea-probability-settings');
  if (!form) return () => probabilityDefaults;
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  const note = get('trade-idea-probability-note')!;
  let policy = probabilitySettings(undefined);
  const shared = createSharedValue(storage, probabilitySettingsKey, probabilitySettings, () => {
    if (JSON.stringify(shared.value) === JSON.stringify(policy)) return;
    policy = shared.value;
    draw();
    changed();
  });

  function draw(): void {
    for (const name of [...numbers, 'mode'] as const) field(name).value = String(policy[name]);
    field('strict').checked = policy.strict;
    field('edge').disabled = policy.mode !== 'adaptive';
    note.textContent = noteOf(policy);
  }

  function choose(value: unknown): void {
    shared.change(() => probabilitySettings(value));
    draw();
  }

  for (const type of ['change', 'submit'])
    form.addEventListener(type, event => {
      event.preventDefault();
      if (!form.reportValidity()) return;
      const typed = Object.fromEntries(numbers.map(name => [name, field(name).valueAsNumber]));
      choose({ ...typed, mode: field('mode').value, strict: field('strict').checked });
    });
  get('trade-idea-probability-reset')!.addEventListener('click', () => choose(probabilityDefaults));
  draw();
  shared.load().catch(() => {});
  return () => policy;
}
