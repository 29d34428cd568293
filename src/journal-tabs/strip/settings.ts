import { defaultFlipWeights } from '../../providers/fundamentals/flip/settings';
import type { FlipBlock } from '../../providers/fundamentals/flip/types';
import type { Settings } from '../../shell/settings';
import { clamp } from '../../shell/values/clamp';
import { fieldsOf } from '../../shell/values/records';

/** The views of the journal, in the order of their tabs. */
export const tabKeys = ['technical', 'news', 'flip', 'macro', 'global'] as const;

/** One view of the journal. */
export type TabKey = (typeof tabKeys)[number];

/** How the fundamental flip is weighed. */
export interface FlipChoices {
  /** Per cent of each block; not a number for a field left empty. */
  weights: Record<FlipBlock, number>;
  windowHours: number;
  maxAgeDays: number;
  threshold: number;
}

/** What is remembered of the tabs. */
export interface TabChoices extends FlipChoices {
  tab: TabKey;
}

/** The flip's settings until the trader chooses. */
export const defaultFlipChoices: FlipChoices = {
  weights: defaultFlipWeights,
  windowHours: 24,
  maxAgeDays: 30,
  threshold: 5,
};

/** The chosen tab and the flip's settings, which are stored together. */
export interface TabSettings {
  read(): TabChoices;
  /** A choice of the trader: stored, and never undone by a late restore. */
  change(choices: Partial<TabChoices>): void;
  onRestored(listener: () => void): void;
}

const storageKey = 'journalFundamentalFlipV1';

const within = (value: unknown, low: number, high: number) =>
  Number.isFinite(value) ? clamp(value as number, low, high) : undefined;

function choicesOf(value: unknown): TabChoices {
  const stored = fieldsOf(value);
  const weights = { ...defaultFlipChoices.weights };
  for (const name of Object.keys(weights) as (keyof typeof weights)[])
    weights[name] = within(fieldsOf(stored.weights)[name], 0, 100) ?? weights[name];
  return {
    tab: tabKeys.find(key => key === stored.tab) ?? 'technical',
    weights,
    windowHours: [3, 24, 36].find(hours => hours === stored.windowHours) ?? defaultFlipChoices.windowHours,
    maxAgeDays: [7, 30, 90].find(days => days === stored.maxAgeDays) ?? defaultFlipChoices.maxAgeDays,
    threshold: within(stored.threshold, 1, 30) ?? defaultFlipChoices.threshold,
  };
}

/** Keeps the choices of one window. */
export function createTabSettings(settings: Pick<Settings, 'add' | 'save'>): TabSettings {
  const listeners: (() => void)[] = [];
  let choices = choicesOf(undefined);
  let isEdited = false;
  settings.add({
    name: 'journal tabs',
    keys: [storageKey],
    // The restored tab finds the settings of its features in place.
    order: 90,
    restore(stored) {
      if (isEdited) return;
      choices = choicesOf(stored[storageKey]);
      for (const listener of listeners) listener();
    },
  });
  return {
    read: () => choices,
    change(changed) {
      isEdited = true;
      choices = { ...choices, ...changed };
      settings.save({ [storageKey]: choices });
    },
    onRestored: listener => void listeners.push(listener),
  };
}
