import type { StorageArea } from '../../shell/host';
import type { Settings, StoredSettings } from '../../shell/settings';
import { createSharedValue } from '../../shell/shared-value';
import {
  biasWeightStorageKey,
  consensusReferenceFrames,
  supplementalBiasFrames,
} from '../analysis/bias-weights';
import { biasWeightRevision, normalizeBiasWeights } from '../analysis/normalize-bias-weights';
import { minimumRewardRisk } from '../sizing/reward-risk';
import type { BiasWeights, JournalSettings } from '../types';
import { commentaryFrames, outlookHorizons } from '../units';

/** What the trader chooses in the journal. */
export interface ChosenValues {
  /** "general" or a key of `outlookHorizons`. */
  readonly horizon: string;
  /** The units of the journal that are analysed. */
  readonly units: ReadonlySet<string>;
  /** How long the trader expects to hold a trade. */
  readonly tradeMinutes: number;
  /** Asked reward for one of risk. */
  readonly rewardRisk: number;
  /** BUY and SELL marks on the chart. */
  readonly chartSignals: boolean;
  readonly elliott: boolean;
  readonly squeeze: boolean;
  /** The move that matters to the squeeze, as a multiple of the average range. */
  readonly squeezeThreshold: number;
  readonly projection: boolean;
}

/** The trader's choices as a pass reads them. */
export interface JournalChoices extends ChosenValues {
  /** Whether a unit is analysed. The long units that only some horizons read always are. */
  enabled(key: string): boolean;
}

/** Which choice changed: who shows or says something made with it starts again. */
export type ChoiceChange =
  | 'horizon'
  | 'units'
  | 'rewardRisk'
  | 'duration'
  | 'signals'
  | 'waves'
  | 'squeeze'
  | 'projection'
  | 'weights'
  | 'targets';

/** The trader's choices of the journal: the controls write them, every pass reads them. */
export interface JournalChoiceStore {
  /** One unchanging record until something changes: caches compare it. */
  read(): JournalChoices;
  /** The trader's weights with his wave indicators; unchanging likewise. */
  weights(): JournalSettings;
  /** Takes another horizon. It is stored only when the trader chose it himself. */
  selectHorizon(key: string, options?: { store?: boolean }): void;
  /** Takes over and stores what the trader changed. */
  set(change: Partial<Omit<ChosenValues, 'horizon'>>): void;
  /** Stores another weighting, for all windows; fails when it can't be stored. */
  saveWeights(weights: BiasWeights): Promise<void>;
  onChange(run: (change: ChoiceChange) => void): void;
  /** Tells of a change of something that is kept elsewhere. */
  changed(change: ChoiceChange): void;
}

/** What the choices need of the panel. */
export interface JournalChoiceNeeds {
  settings: Pick<Settings, 'add' | 'save'>;
  local: StorageArea;
  /** Asks for a panel pass. */
  refresh(): void;
}

/** The minutes for which a trade can be planned. */
const tradeDurations: readonly number[] = [
  ...[5, 10, 15, 30, 60, 120, 240, 1440, 2880, 4320, 7200, 20_160, 43_200],
];

/** Whether a multiple of the average range can be the squeeze's threshold. */
const isSqueezeThreshold = (value: unknown): value is number =>
  typeof value === 'number' && value >= 0.5 && value <= 10;

/** How one choice is kept: its place in the storage, and what it is when nothing sound is stored there. */
interface Choice<Value> {
  change: ChoiceChange;
  key: string;
  usual: Value;
  parse(stored: unknown, all: StoredSettings): Value | undefined;
  /** What is stored, where that isn't the value itself. */
  store?(values: ChosenValues): unknown;
}

const journalUnits = commentaryFrames.map(({ key }) => key);
/** Boxes that are younger than some stored lists: only a list that knows them may clear them. */
const laterUnits: readonly string[] = ['5s', '10s', '30s'];
const secondsKey = 'marketCommentarySeconds';

const field = (record: unknown, name: string): unknown =>
  typeof record === 'object' && record !== null ? (record as StoredSettings)[name] : undefined;

function parseHorizon(stored: unknown): string | undefined {
  const known =
    typeof stored === 'string' && (stored === 'general' || Object.hasOwn(outlookHorizons, stored));
  return known ? stored : undefined;
}

function parseUnits(stored: unknown, { [secondsKey]: complete }: StoredSettings) {
  if (!Array.isArray(stored)) return undefined;
  const checked = (key: string) =>
    stored.includes(key) || consensusReferenceFrames.includes(key) || (!complete && laterUnits.includes(key));
  return new Set(journalUnits.filter(checked));
}

const waves = (name: 'elliott' | 'squeeze'): Choice<boolean> => ({
  change: 'waves',
  key: 'marketWaveIndicators',
  usual: true,
  parse: stored => field(stored, name) !== false,
  store: ({ elliott, squeeze }) => ({ elliott, squeeze }),
});

const choiceOf: { [Name in keyof ChosenValues]: Choice<ChosenValues[Name]> } = {
  horizon: { change: 'horizon', key: 'marketOutlookHorizon', usual: '15m', parse: parseHorizon },
  units: {
    change: 'units',
    key: 'marketCommentaryFrames',
    usual: new Set(journalUnits),
    parse: parseUnits,
    store: ({ units }) => journalUnits.filter(key => units.has(key)),
  },
  tradeMinutes: {
    change: 'duration',
    key: 'marketAudioTradeMinutes',
    usual: 30,
    parse: stored => tradeDurations.find(minutes => minutes === stored),
  },
  rewardRisk: {
    change: 'rewardRisk',
    key: 'marketRewardRisk',
    usual: minimumRewardRisk(undefined),
    parse: minimumRewardRisk,
  },
  chartSignals: {
    change: 'signals',
    key: 'marketBiasChartSignals',
    usual: true,
    parse: stored => stored !== false,
  },
  elliott: waves('elliott'),
  squeeze: waves('squeeze'),
  squeezeThreshold: {
    change: 'squeeze',
    key: 'squeezeRiskSettings',
    usual: 2,
    parse(stored) {
      const threshold = field(stored, 'threshold');
      return isSqueezeThreshold(threshold) ? threshold : undefined;
    },
    store: ({ squeezeThreshold }) => ({ automaticUnit: true, threshold: squeezeThreshold }),
  },
  projection: {
    change: 'projection',
    key: 'marketProjectionVisible',
    usual: false,
    parse: stored => (typeof stored === 'boolean' ? stored : undefined),
  },
};

const names = Object.keys(choiceOf) as (keyof ChosenValues)[];
const defaults = Object.fromEntries(
  names.map(name => [name, choiceOf[name].usual]),
) as unknown as ChosenValues;

const withUnits = (values: ChosenValues): JournalChoices => ({
  ...values,
  enabled: key => values.units.has(key) || supplementalBiasFrames.includes(key),
});

/** The choices of this window, brought back by the panel's settings. What the trader chose before that stays. */
export function createJournalChoices({ settings, local, refresh }: JournalChoiceNeeds): JournalChoiceStore {
  const listeners: ((change: ChoiceChange) => void)[] = [];
  const touched = new Set<ChoiceChange>();
  let choices = withUnits(defaults);
  let weights: JournalSettings | undefined;

  function changed(change: ChoiceChange): void {
    for (const run of listeners) run(change);
    refresh();
  }
  const parse = (stored: unknown): BiasWeights => normalizeBiasWeights(stored);
  const saved = createSharedValue(local, biasWeightStorageKey, parse, () => {
    weights = undefined;
    changed('weights');
  });

  function take(change: Partial<ChosenValues>): void {
    choices = withUnits({ ...choices, ...change });
    if ('elliott' in change || 'squeeze' in change) weights = undefined;
    const changes = new Set(names.filter(name => name in change).map(name => choiceOf[name].change));
    for (const change of changes) {
      touched.add(change);
      changed(change);
    }
  }

  function save(changedNames: readonly (keyof ChosenValues)[]): void {
    const values: StoredSettings = {};
    for (const name of changedNames) {
      const { key, store } = choiceOf[name];
      values[key] = store ? store(choices) : choices[name];
      if (name === 'units') values[secondsKey] = true;
    }
    settings.save(values);
  }

  settings.add({
    name: 'journal',
    keys: [...names.map(name => choiceOf[name].key), secondsKey, biasWeightStorageKey],
    restore(stored) {
      saved.adopt(stored[biasWeightStorageKey]);
      const untouched = names.filter(name => !touched.has(choiceOf[name].change));
      const found = untouched
        .map(name => [name, choiceOf[name].parse(stored[choiceOf[name].key], stored)] as const)
        .filter(([, value]) => value !== undefined);
      take(Object.fromEntries(found));
    },
  });

  return {
    read: () => choices,
    weights() {
      const { elliott, squeeze } = choices;
      weights ??= { ...saved.value, waveIndicators: { elliott, squeeze } };
      return weights;
    },
    selectHorizon(key, { store = false } = {}) {
      const horizon = parseHorizon(key);
      if (horizon === undefined) return;
      touched.add('horizon');
      if (horizon === choices.horizon) return;
      take({ horizon });
      if (store) save(['horizon']);
    },
    set(change) {
      take(change);
      save(names.filter(name => name in change));
    },
    saveWeights(next) {
      const marked = { ...next, revision: biasWeightRevision };
      return saved.commit(() => marked);
    },
    onChange: run => void listeners.push(run),
    changed,
  };
}
