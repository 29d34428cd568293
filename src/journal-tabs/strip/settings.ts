import { defaultFlipWeights } from '../../providers/fundamentals/flip/settings';
import type { FlipBlock } from '../../providers/fundamentals/flip/types';
import type { Settings } from '../../shell/settings';
import { createSharedChoice } from '../../shell/shared-choice';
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
  /** Takes over and stores a choice of the trader. */
  change(choices: Partial<TabChoices>): void;
  /** Hears of each change, also by another window, with the choices as they were before. */
  onChange(listener: (before: TabChoices) => void): void;
}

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

/** Keeps the choices. The flip is weighed alike in all windows, each of which has its own tab open. */
export function createTabSettings(settings: Pick<Settings, 'add' | 'save'>): TabSettings {
  const listeners: ((before: TabChoices) => void)[] = [];
  const choices = createSharedChoice(settings, {
    name: 'journal tabs',
    key: 'journalFundamentalFlipV1',
    // The restored tab finds the settings of its features in place.
    order: 90,
    parse: choicesOf,
    own: ['tab'],
    changed(_, before) {
      for (const listener of listeners) listener(before);
    },
  });
  return {
    read: () => choices.value,
    change: changed => choices.change({ ...choices.value, ...changed }),
    onChange: listener => void listeners.push(listener),
  };
}
