import { ndxConstituents, ndxWeightStorageKey } from '../../market-time/nasdaq-roster';
import { hour, minute } from '../../market-time/time/clock';
import { rankIbkrHeadlines } from '../../news/ranking/rank';
import type { IndexWeights, InsiderTransaction, NewsArticle } from '../../news/types';
import type { EodhdJournalArchive } from '../../providers/eodhd/news/archive';
import { finvizCompanyEarnings, withFinvizRecords } from '../../providers/finviz/profiles/records';
import {
  createFinvizJournalProfiles,
  type FinvizJournalProfiles,
} from '../../providers/finviz/profiles/service';
import type { FinvizScreenerSnapshot } from '../../providers/finviz/screener';
import { fundamentalFlip } from '../../providers/fundamentals/flip/flip';
import type {
  FlipEarnings,
  FlipInput,
  FlipSettings,
  FundamentalFlipModel,
} from '../../providers/fundamentals/flip/types';
import {
  fundamentalHorizonDays,
  fundamentalHorizonRecords,
  fundamentalReportedEarnings,
  type Horizon,
  type HorizonSettings,
  type RecordsBySymbol,
} from '../../providers/fundamentals/horizon';
import { companyRecords } from '../../providers/fundamentals/loading/store';
import { replayFundamentalRecords } from '../../providers/fundamentals/replay/known-reports';
import { createReplayFundamentalLoader } from '../../providers/fundamentals/replay/loader';
import type { StorageArea } from '../../shell/host';
import type { Lookup } from '../../shell/lookup';
import type { Settings } from '../../shell/settings';
import { createSharedValue } from '../../shell/shared-value';
import { fieldsOf } from '../../shell/values/records';
import type { TabContext } from '../strip/context';
import type { TabSettings } from '../strip/settings';
import { createChangeTest } from './change-test';
import { connectHorizon } from './horizon-setting';

/** What the other features of the window know at a time, live or in a replay. */
export interface MarketEvidence
  extends Omit<FlipInput, 'now' | 'replay' | 'records' | 'settings' | 'universe'> {
  insiderRows?: readonly InsiderTransaction[];
}

/** Where the evidence comes from. */
export interface EvidenceNeeds {
  $: Lookup;
  storage: StorageArea;
  settings: TabSettings;
  /** Where the horizon is kept. */
  stored: Pick<Settings, 'add' | 'save'>;
  archive: EodhdJournalArchive;
  /** The SEC may be asked for past reports. */
  publicReports: boolean;
  context(): TabContext;
  screener(): FinvizScreenerSnapshot | undefined;
  market(now: number): MarketEvidence;
  /** Cheap to ask; one of them is another object when `market` has news. */
  marketVersions(now: number): unknown[];
  changed(): void;
}

/** All that the tab shows of one moment. */
export interface FlipReading extends HorizonSettings {
  /** Its records are those of the horizon, with Finviz laid over them. */
  input: FlipInput & MarketEvidence & { records: RecordsBySymbol };
  model: FundamentalFlipModel;
  /** Live, the records as the chosen source gave them; in a replay the dated ones. */
  sourceRecords: RecordsBySymbol;
  /** The published results that no record holds. */
  outsideEarnings: readonly FlipEarnings[];
  /** When the weights were observed; nothing for the built-in ones. */
  weightsTime?: number;
}

/** The evidence about the companies, for their own tab and for the global analysis. */
export interface FundamentalEvidence {
  profiles: FinvizJournalProfiles;
  replayReports: ReturnType<typeof createReplayFundamentalLoader>;
  /** The same object until an input, a setting or the minute changes. */
  read(): FlipReading;
  /** The flip under another horizon and other weights, from the records and the current news alone. */
  weigh(request: Pick<FlipSettings, 'weights'> & { horizon: Horizon; now: number }): FundamentalFlipModel;
  /** The roster, heaviest first. */
  rankedSymbols(): string[];
}

function observedWeights(stored: unknown): { weights: IndexWeights; time: number } | undefined {
  const { entries, time } = fieldsOf(stored);
  return Array.isArray(entries)
    ? { weights: new Map(entries.filter(Array.isArray) as [string, number][]), time: Number(time) }
    : undefined;
}

/** Gathers the evidence, once a window. */
export function createFundamentalEvidence(needs: EvidenceNeeds): FundamentalEvidence {
  const { storage, settings, archive, context, screener, changed } = needs;
  const store = companyRecords();
  const profiles = createFinvizJournalProfiles(
    storage,
    ndxConstituents.map(([symbol]) => symbol),
    changed,
  );
  const replayReports = createReplayFundamentalLoader({ publicReports: needs.publicReports });
  const observed = createSharedValue(storage, ndxWeightStorageKey, observedWeights, changed);
  const horizonSetting = connectHorizon(needs.$, needs.stored, changed);
  store.subscribe(changed);
  observed.load().catch(() => {});

  const liveRecords = () =>
    store.of(store.provider === 'sec' || store.provider === 'eodhd' ? store.provider : 'alpha');

  function journalRecords(horizon: Horizon, now: number): RecordsBySymbol {
    const { replay } = context();
    const { maxAgeDays } = settings.read();
    const base = replay ? new Map() : fundamentalHorizonRecords(liveRecords(), horizon);
    const current = withFinvizRecords(base, profiles.profiles, screener(), horizon, now, maxAgeDays);
    if (!replay) return current;
    const sources = [store.of('alpha'), store.of('sec'), store.of('eodhd'), replayReports.batch(now)];
    return replayFundamentalRecords(
      horizon === 'short' ? [...sources, current] : sources,
      horizon,
      now,
      maxAgeDays,
    );
  }

  /** A replay doesn't know the weights that were observed after it. */
  const knownWeights = (now: number) =>
    !context().replay || (observed.value && observed.value.time <= now) ? observed.value : undefined;

  function inputOf(now: number, choices: FlipSettings & { horizon: Horizon }): FlipReading['input'] {
    const market = needs.market(now);
    return {
      ...market,
      now,
      replay: context().replay,
      records: journalRecords(choices.horizon, now),
      weights: market.weights ?? knownWeights(now)?.weights,
      settings: { ...settings.read(), ...horizonSetting(), ...choices },
    };
  }

  const isNewArchive = createChangeTest();
  let archived: readonly NewsArticle[] = [];
  function archiveHeadlines({ now, weights }: FlipInput, days: number): readonly NewsArticle[] {
    // The flip holds the exact window itself: the ranking of thousands may be an hour old.
    if (isNewArchive(archive.read(), weights, days, Math.floor(now / hour)))
      archived = rankIbkrHeadlines(archive.read(), now, weights, { maxAgeHours: days * 24 });
    return archived;
  }

  function readingAt(now: number): FlipReading {
    const { horizon, shortDays } = horizonSetting();
    const input = inputOf(now, { horizon });
    const { replay, earnings = [], headlines = [] } = input;
    const finviz = replay || horizon === 'long' ? [] : finvizCompanyEarnings(profiles.profiles, now);
    if (!replay) {
      input.earnings = [...earnings, ...fundamentalReportedEarnings(liveRecords(), horizon, now), ...finviz];
      input.headlines = [
        ...headlines,
        ...archiveHeadlines(input, fundamentalHorizonDays(horizon, shortDays)),
      ];
    }
    return {
      horizon,
      shortDays,
      input,
      model: fundamentalFlip(input),
      sourceRecords: replay ? input.records : liveRecords(),
      outsideEarnings: [...earnings, ...finviz],
      weightsTime: knownWeights(now)?.time,
    };
  }

  const hasChanged = createChangeTest();
  let reading: FlipReading;
  function read(): FlipReading {
    const { now, replay } = context();
    const choices = [settings.read(), horizonSetting(), replay, Math.floor(now / minute)];
    const companies = [
      store.version,
      profiles.profiles,
      screener(),
      observed.value,
      archive.read(),
      replay && replayReports.batch(now).size,
    ];
    if (hasChanged(...choices, ...companies, ...needs.marketVersions(now)) || now < reading.model.asOf)
      reading = readingAt(now);
    return reading;
  }

  return {
    profiles,
    replayReports,
    read,
    weigh: ({ now, ...choices }) => fundamentalFlip(inputOf(now, choices)),
    rankedSymbols: () =>
      read()
        .model.companies.toSorted((a, b) => b.weight - a.weight || a.symbol.localeCompare(b.symbol))
        .map(({ symbol }) => symbol),
  };
}
