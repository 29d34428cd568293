import type { MarketState } from '../feeds/types';
import { barEnd } from '../market-time/time/clock';
import { frames } from '../market-time/time/frames';
import type { Bar, Frame, PriceMark } from '../market-time/types';
import { chartBars } from './chart-data';
import type { ChartSource } from './chart-source';
import type { FutureView } from './history/navigation';
import type { UnitStudies } from './series/unit-studies';
import type { ChartInput, ChartLayout, OverlayChoice } from './types';

/** The last price as the chart tells it. */
export interface ShownPrice extends PriceMark {
  /** Short text at the price line, in place of "Last". */
  chartTag?: string;
  /** What kind of price it is, where that is worth saying. */
  mode?: string;
}

/** What one pass knows so far. Each stage adds to it, and the hooks of a stage may correct what it found. */
export interface ChartMoment {
  readonly unitKey: string;
  readonly unit?: Frame;
  readonly market?: MarketState;
  readonly now: number;
  /** No replay runs. */
  readonly live: boolean;
  readonly barCount: number;
  source: ChartSource;
  last?: ShownPrice;
  readOnly?: boolean;
  /** Start of the last bar shown while the trader looks back. */
  endTime?: number;
  /** End of what the bars on screen may know. */
  cutoff: number;
  /** The days to show in place of the chart. */
  future?: FutureView;
  /** From the studies on. */
  input?: ChartInput;
  /** After the drawing, when there was one. */
  layout?: ChartLayout;
}

/** Keeps a heavy result until one of its dependencies changes. */
export type Memo = ChartInput['memo'];

/** One result a name; the old one is dropped with its dependencies. */
export function createMemo(): Memo {
  const results = new Map<string, { deps: readonly unknown[]; value: unknown }>();
  return <T>(key: string, deps: readonly unknown[], compute: () => T): T => {
    const known = results.get(key);
    if (known?.deps.length === deps.length && deps.every((dep, index) => Object.is(dep, known.deps[index])))
      return known.value as T;
    const value = compute();
    results.set(key, { deps, value });
    return value;
  };
}

/** The unit of a chart key; the calendar units of a replay have none. */
export function chartUnit(key: string): Frame | undefined {
  const seconds = /^(\d+)s$/.exec(key)?.[1];
  return (
    frames.find(frame => frame.key === key) ??
    (seconds ? { key, label: key, minutes: Number(seconds) / 60 } : undefined)
  );
}

/** The time up to which a chart whose last bar is `tail` may know the market. */
export function chartCutoff(unit: Frame | undefined, tail: Bar | undefined, now: number): number {
  const end = tail && (unit ? barEnd(unit, tail) : (tail.endTime ?? tail.time));
  return Number.isFinite(end) ? Math.min(now, end!) : now;
}

/** The record that the layers draw from. */
export function chartInput(
  moment: ChartMoment,
  overlays: OverlayChoice,
  studies: UnitStudies,
  memo: Memo,
  volume?: boolean,
): ChartInput {
  const { market, source, unitKey, unit, now, endTime, cutoff, live, last, barCount } = moment;
  const contract = market?.contract;
  return Object.freeze({
    market,
    contract,
    source,
    bars: chartBars(source, barCount, endTime),
    unitKey,
    unit,
    now,
    endTime,
    cutoff,
    live,
    replay: !live,
    last,
    tickSize: contract?.tickSize,
    equity: Boolean(contract?.kind),
    readOnly: Boolean(moment.readOnly),
    volume,
    overlays,
    ...studies,
    memo,
  });
}
