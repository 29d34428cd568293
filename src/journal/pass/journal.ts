import type { Contract, MarketState } from '../../feeds/types';
import { guard } from '../../shell/guard';
import type { PanelReading } from '../../tables-alerts/panel-pass';
import type { QuotePlan } from '../../tables-alerts/tables/quote-summary';
import { readMarketIndexBias } from '../adjustments/market-indices';
import { newsBiasOf } from '../adjustments/news-bias';
import type { NewsBias } from '../adjustments/types';
import type { JournalChoiceStore } from '../panel/choices';
import type { JournalReaders } from '../readers';
import type { JournalSettings } from '../types';
import { outlookHorizons } from '../units';
import { leadUnit, readBias } from './bias';
import { type BiasStep, journalBiasChain } from './bias-chain';
import { readContext } from './context';
import { readMarket } from './market';
import type { JournalDemand, JournalPass, OptionalGroups, PassMarket } from './record';
import { createSessionStep } from './session';
import { type AnalyzeUnit, createUnitAnalysis } from './unit-analysis';
import { createUnitsStep } from './units';

/** The groups of other features, in the order in which they are written. */
const groupOrder: readonly string[] = ['study', 'trade', 'grades', 'reasons'];

/** What the journal needs of the panel. */
export interface JournalNeeds {
  choices: Pick<JournalChoiceStore, 'read' | 'weights'>;
  readers: JournalReaders;
  isNasdaq(contract: Contract | undefined): boolean;
  /** The chart's unit. */
  chartUnit(): string;
  /** Units of the quote cards on screen. */
  cards(): Iterable<string>;
}

/** The market journal: one pass over everything it reads, and the last one for those who ask in between. */
export interface Journal {
  /** Runs a pass and gives back what tells a quote card its plan. */
  run(reading: PanelReading): (unit: string) => QuotePlan | undefined;
  /** The market as a pass would read it now, for who fills a cache ahead of it. */
  marketOf(reading: PanelReading): PassMarket;
  /** Adds a step that adjusts the bias, in its place of `biasOrder`. */
  adjust(order: number, name: string, step: BiasStep): void;
  /** Adds the feature that writes an optional group; the groups above it are there when it reads. */
  group<Key extends keyof OptionalGroups>(
    key: Key,
    read: (pass: JournalPass) => OptionalGroups[Key] | undefined,
  ): void;
  /** Draws after each pass, but not while its part of the page is closed: whoever opens that asks for a pass. */
  view(name: string, draw: (pass: JournalPass) => void, shown?: () => boolean): void;
  /** Asks for something that is only computed when somebody wants it. */
  demand(what: JournalDemand, wanted: () => boolean): void;
  /** Another market, or a replay that went back: forget what came from before. */
  onReset(forget: () => void): void;
  /** The last pass of this very market, not older than `maxAge`; of a replay never one from later than `now`. */
  latest(market: MarketState | undefined, now: number, maxAge?: number): JournalPass | undefined;
  readonly analyze: AnalyzeUnit;
}

/** The trader's weights with the tick size: the same object as long as neither changes. */
function settingsReader(weights: () => JournalSettings) {
  let known: { weights: JournalSettings; settings: JournalSettings } | undefined;
  return (tickSize: number | undefined): JournalSettings => {
    const base = weights();
    if (known?.weights !== base || known.settings.tickSize !== tickSize)
      known = { weights: base, settings: { ...base, tickSize } };
    return known.settings;
  };
}

function readNews(
  { now, live, nasdaq, settings }: PassMarket,
  readers: JournalReaders,
): NewsBias | undefined {
  const { news } = settings;
  if (!live || !nasdaq || !news.enabled || !(news.maxAdjustment > 0)) return undefined;
  const evidence = readers.newsEvidence?.(now, news);
  return evidence && newsBiasOf(evidence, now, news);
}

/** The plan of the horizon that a unit leads. */
function quotePlan({ market, bias }: JournalPass, unit: string): QuotePlan | undefined {
  const key = Object.keys(outlookHorizons).find(horizon => leadUnit(horizon) === unit);
  if (key === undefined) return undefined;
  const selected = key === market.choices.horizon;
  return { ...(selected ? bias.plan : bias.unitPlan(key)), selected };
}

/** The journal without the features that other wirings add to it. */
export function createJournal({ choices, readers, isNasdaq, chartUnit, cards }: JournalNeeds): Journal {
  const analyze = createUnitAnalysis(choices.weights);
  const readSettings = settingsReader(choices.weights);
  const readSession = createSessionStep();
  const units = createUnitsStep(analyze);
  const chain = journalBiasChain();
  const groups: { key: string; read(pass: JournalPass): unknown }[] = [];
  const views: { name: string; draw(pass: JournalPass): void; shown?(): boolean }[] = [];
  const demands: { what: JournalDemand; wanted(): boolean }[] = [];
  const resets: (() => void)[] = [units.forget];
  let last: JournalPass | undefined;

  function resetFor({ market, now, replay }: PanelReading): void {
    if (!last || (last.market.state === market && !(replay && now < last.market.now))) return;
    last = undefined;
    for (const forget of resets) guard('journal reset', forget);
  }

  function marketOf(reading: PanelReading): PassMarket {
    return readMarket(reading, {
      readers,
      choices: choices.read(),
      settings: readSettings(reading.market?.contract?.tickSize),
      wanted: new Set(demands.filter(({ wanted }) => wanted()).map(({ what }) => what)),
      cards: new Set(cards()),
      isNasdaq,
    });
  }

  function readPass(reading: PanelReading): JournalPass {
    const market = marketOf(reading);
    const session = readSession(market);
    const rows = units.read(market, session);
    const { now, live, replay, nasdaq } = market;
    const news = readNews(market, readers);
    const funds = live && nasdaq && !replay ? readers.marketIndices?.() : undefined;
    const indices =
      funds && funds.state !== 'permission' ? readMarketIndexBias(funds.snapshot, now) : undefined;
    const bias = readBias(market, session, rows, { chain, readers, news, indices });
    const context = readContext(market, rows, bias, { readers, chartUnit: chartUnit(), news });
    return { market, session, units: rows, bias, context };
  }

  return {
    analyze,
    marketOf,
    run(reading) {
      resetFor(reading);
      const pass = readPass(reading);
      for (const { key, read } of groups) {
        const group = guard(`journal ${key}`, () => read(pass));
        if (group !== undefined) Object.assign(pass, { [key]: group });
      }
      last = pass;
      for (const { name, draw, shown } of views)
        if (shown?.() ?? true) guard(`journal view, ${name}`, () => draw(pass));
      return unit => quotePlan(pass, unit);
    },
    adjust: chain.add,
    group(key, read) {
      groups.push({ key, read });
      groups.sort((a, b) => groupOrder.indexOf(a.key) - groupOrder.indexOf(b.key));
    },
    view: (name, draw, shown) => void views.push({ name, draw, shown }),
    demand: (what, wanted) => void demands.push({ what, wanted }),
    onReset: forget => void resets.push(forget),
    latest(market, now, maxAge = Infinity) {
      if (!last || last.market.state !== market) return undefined;
      const age = now - last.market.now;
      // A live clock that was set back by a moment has not made the reading a thing of the future.
      return age <= maxAge && (age >= 0 || !last.market.replay) ? last : undefined;
    },
  };
}
