import type { MarketState } from '../feeds/types';
import { minute } from '../market-time/time/clock';
import type { Bar, PriceMark } from '../market-time/types';
import { guard } from '../shell/guard';
import { displayedPrice } from './price-header';
import type { QuotePlan } from './tables/quote-summary';
import { recentPriceAge } from './technical/technical-summary';
import { readUnits, type UnitReadings } from './unit-sources';

/** The shown market as one pass sees it: read once, the same for all of its steps. */
export interface PanelReading {
  readonly market?: MarketState;
  /** The replay's clock during a replay. */
  readonly now: number;
  readonly replay: boolean;
  /** The last trade, else the newest price of the history. */
  readonly price?: PriceMark;
  /** The market trades: its last price is fresh. */
  readonly live: boolean;
  /** The contract is a stock or a fund. */
  readonly equity: boolean;
  /** The multiple of the usual volume or range that counts as abnormal. */
  readonly threshold: number;
  readonly readings: UnitReadings;
  /** What the journal thinks of a quote card's unit: given by the journal's step, asked by that of the cards. */
  planOf?(unit: string): QuotePlan | undefined;
}

/**
 * Places of the steps in the pass, ten apart so that a newcomer can stand between two. A step may read what the steps
 * before it have written into the reading.
 */
export const passOrder = {
  settings: 10,
  feedChoice: 20,
  ladder: 30,
  replay: 40,
  countdowns: 50,
  price: 60,
  studies: 70,
  units: 80,
  news: 90,
  journalTabs: 100,
  correlations: 110,
  journal: 120,
  quotes: 130,
  dialogs: 140,
  sessions: 150,
  biases: 160,
  alertLog: 170,
  chart: 180,
  report: 190,
  status: 200,
} as const;

/** The redraw of everything in the panel but the chart. */
export interface PanelPass {
  /** Adds a step; steps of one place run as they were added. */
  add(order: number, name: string, run: (reading: PanelReading) => void): void;
  /**
   * Adds work that fills caches before the first pass after a close, in a task of its own. It must show and decide
   * nothing: the pass still reads everything at one moment.
   */
  prepare(name: string, fill: (reading: PanelReading) => void): void;
  /** Runs the next preparation that is due; false when the pass may run. */
  prepareNext(): boolean;
  run(): void;
}

/** What a reading is made from. */
export interface PassContext {
  market(): MarketState | undefined;
  threshold(): number;
  /** The newest bar of the mini chart that asked for this chart. */
  miniBar?(): Bar | undefined;
}

/** Reads the shown market for one pass. */
export function readPanel(context: PassContext): PanelReading {
  const market = context.market();
  const replay = market?.replayTime !== undefined;
  const now = market?.replayTime ?? Date.now();
  const { last } = market ?? {};
  const fresh = last !== undefined && Math.abs(now - last.time) <= recentPriceAge;
  return {
    market,
    now,
    replay,
    price: displayedPrice(market, context.miniBar?.()),
    live: Number.isFinite(last?.time) && (replay || Boolean(market?.feedReady && fresh)),
    equity: market?.contract?.secType === 'STK',
    threshold: context.threshold(),
    readings: readUnits(market, now),
  };
}

/** Changes when the live market's minutes close: by the clock for its windows, with a trade for its bars. */
function closeMark(market: MarketState | undefined): string | undefined {
  if (!market || market.replayTime !== undefined) return undefined;
  return `${Math.floor(Date.now() / minute)} ${market.series.get('1m')?.current?.time}`;
}

/** A pass without steps. A step that fails stops none of the others. */
export function createPanelPass(context: PassContext): PanelPass {
  const steps: { order: number; name: string; run(reading: PanelReading): void }[] = [];
  // The reading itself is the first to be prepared.
  const preparations: { name: string; fill?(reading: PanelReading): void }[] = [{ name: 'units' }];
  let last: { mark?: string; prepared: number } = { prepared: 0 };
  return {
    add(order, name, run) {
      steps.push({ order, name, run });
      steps.sort((a, b) => a.order - b.order);
    },
    prepare: (name, fill) => void preparations.push({ name, fill }),
    prepareNext() {
      const mark = closeMark(context.market());
      if (!mark || !last.mark || mark === last.mark || last.prepared >= preparations.length) return false;
      const { name, fill } = preparations[last.prepared++];
      guard(`panel preparation, ${name}`, () => {
        const reading = readPanel(context);
        fill?.(reading);
      });
      return true;
    },
    run() {
      last = { mark: closeMark(context.market()), prepared: 0 };
      const reading = readPanel(context);
      for (const step of steps) guard(`panel pass, ${step.name}`, () => step.run(reading));
    },
  };
}
