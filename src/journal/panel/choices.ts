import type { StorageArea } from '../../shell/host';
import type { Settings, StoredSettings } from '../../shell/settings';
import { createSharedValue } from '../../shell/shared-value';
import { withFields } from '../../shell/values/changes';
import { sameJson } from '../../shell/values/same-json';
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
  /** What `Settings.save` takes, where that isn't the value itself. */
  store?(value: Value, before: Value, all: StoredSettings): unknown;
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
  store: isOn => withFields({ [name]: isOn }),
});

const choiceOf: { [Name in keyof ChosenValues]: Choice<ChosenValues[Name]> } = {
  horizon: { change: 'horizon', key: 'marketOutlookHorizon', usual: '15m', parse: parseHorizon },
  units: {
    change: 'units',
    key: 'marketCommentaryFrames',
    usual: new Set(journalUnits),
    parse: parseUnits,
    store: (units, before, all) => (stored: unknown) => {
      const others = parseUnits(stored, all) ?? before;
      const isChanged = (key: string) => units.has(key) !== before.has(key);
      return journalUnits.filter(key => (isChanged(key) ? units : others).has(key));
    },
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
    store: threshold => ({ automaticUnit: true, threshold }),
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

/** What `Settings.save` takes of a choice that has changed. */
function changeOf<Name extends keyof ChosenValues>(
  name: Name,
  chosen: ChosenValues,
  before: ChosenValues,
  all: StoredSettings,
): unknown {
  const { store }: Choice<ChosenValues[Name]> = choiceOf[name];
  return store ? store(chosen[name], before[name], all) : chosen[name];
}

/** Compares what can be stored, and sets of it. */
const isSame = (a: unknown, b: unknown) =>
  a instanceof Set && b instanceof Set ? sameJson([...a], [...b]) : sameJson(a, b);

const withUnits = (values: ChosenValues): JournalChoices => ({
  ...values,
  enabled: key => values.units.has(key) || supplementalBiasFrames.includes(key),
});

/**
 * The choices, brought back by the panel's settings; what the trader chose before that stays. All windows follow them, but
 * each has its own horizon.
 */
export function createJournalChoices({ settings, local, refresh }: JournalChoiceNeeds): JournalChoiceStore {
  const listeners: ((change: ChoiceChange) => void)[] = [];
  const touched = new Set<ChoiceChange>();
  let choices = withUnits(defaults);
  let weights: JournalSettings | undefined;
  /** What was last read, by key. */
  let known: StoredSettings = {};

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

  function save(changedNames: readonly (keyof ChosenValues)[], before: ChosenValues): void {
    for (const name of changedNames)
      void settings.save({ [choiceOf[name].key]: changeOf(name, choices, before, known) });
    if (!changedNames.includes('units') || known[secondsKey]) return;
    known = { ...known, [secondsKey]: true };
    void settings.save({ [secondsKey]: true });
  }

  function takeStored(stored: StoredSettings, wanted: readonly (keyof ChosenValues)[]): void {
    known = stored;
    const found = wanted
      .map(name => [name, choiceOf[name].parse(stored[choiceOf[name].key], stored)] as const)
      .filter(([name, value]) => value !== undefined && !isSame(value, choices[name]));
    take(Object.fromEntries(found));
  }

  settings.add({
    name: 'journal',
    keys: [...names.map(name => choiceOf[name].key), secondsKey, biasWeightStorageKey],
    restore(stored) {
      saved.adopt(stored[biasWeightStorageKey]);
      takeStored(
        stored,
        names.filter(name => !touched.has(choiceOf[name].change)),
      );
    },
    follow: stored =>
      takeStored(
        stored,
        names.filter(name => name !== 'horizon'),
      ),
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
      const before = choices;
      take({ horizon });
      if (store) save(['horizon'], before);
    },
    set(change) {
      const before = choices;
      take(change);
      save(
        names.filter(name => name in change),
        before,
      );
    },
    saveWeights(next) {
      const marked = { ...next, revision: biasWeightRevision };
      return saved.commit(() => marked);
    },
    onChange: run => void listeners.push(run),
    changed,
  };
}
