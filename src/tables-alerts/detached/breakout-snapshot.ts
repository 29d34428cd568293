import type { LiveSeries, MarketState } from '../../feeds/types';
import { frames } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import type { DetachedView } from './table-channel';

/** A bar as the breakout statistics need it. */
export type BreakoutBar = Pick<Bar, 'time' | 'endTime' | 'h' | 'l' | 'c'>;

/** The bars of one unit as the breakout statistics need them. */
export interface BreakoutSeries {
  closed: BreakoutBar[];
  current?: BreakoutBar;
  sessionMinutes?: BreakoutBar[];
  indicatorHistory?: BreakoutBar[];
}

/** A light copy of the shown market's bars; its revision grows with each new copy. */
export interface BreakoutSnapshot {
  revision: number;
  series: [unitKey: string, bars: BreakoutSeries][];
}

const reduceBar = ({ time, endTime, h, l, c }: Bar): BreakoutBar => ({ time, endTime, h, l, c });

const reduceSeries = ({ closed, current, sessionMinutes, indicatorHistory }: LiveSeries): BreakoutSeries => ({
  closed: closed.map(reduceBar),
  current: current && reduceBar(current),
  sessionMinutes: sessionMinutes?.map(reduceBar),
  indicatorHistory: indicatorHistory?.map(reduceBar),
});

/** Keeps the copy of the shown market; a change of nothing but the forming prices doesn't renew it. */
function createBreakoutSnapshot(market: () => MarketState | undefined): () => BreakoutSnapshot {
  let breakoutInputs: readonly unknown[] | undefined;
  let snapshot: BreakoutSnapshot = { revision: -1, series: [] };

  return function breakoutSnapshot() {
    const state = market();
    const units = frames.map(({ key }) => [key, state?.series.get(key)] as const);
    const inputs = [
      state,
      ...units.flatMap(([, unit]) => [
        unit?.closed,
        unit?.closed.length,
        unit?.closed.at(-1),
        unit?.current?.time,
        unit?.sessionMinutes,
        unit?.indicatorHistory,
      ]),
    ];
    if (inputs.some((input, index) => !breakoutInputs || input !== breakoutInputs[index])) {
      breakoutInputs = inputs;
      snapshot = {
        revision: snapshot.revision + 1,
        series: units.map(([key, unit]) => [key, unit ? reduceSeries(unit) : { closed: [] }]),
      };
    }
    return snapshot;
  };
}

/** What the breakout statistics read of a market; every shown market is one. */
export interface BreakoutMarket {
  series: ReadonlyMap<string, BreakoutSeries>;
  contract?: { name: string };
}

/** What a window with the breakout statistics gets; the bars only when it lacks the newest copy. */
export interface BreakoutContent {
  revision: number;
  series?: BreakoutSnapshot['series'];
  contract?: string;
}

/** The breakout statistics as a table of a window of their own. */
export interface BreakoutView extends DetachedView<BreakoutContent> {
  /** The market as the main window last sent it. */
  received(): BreakoutMarket | undefined;
}

/** Connects the breakout statistics of a window of their own with the shown market; `draw` redraws their report. */
export function createBreakoutView(market: () => MarketState | undefined, draw: () => void): BreakoutView {
  const breakoutSnapshot = createBreakoutSnapshot(market);
  let breakoutRevision = -1;
  let received: BreakoutMarket | undefined;
  return {
    received: () => received,
    revision: () => breakoutRevision,
    answer(known) {
      const { revision, series } = breakoutSnapshot();
      const contract = market()?.contract?.name;
      return { revision, contract, series: known === revision ? undefined : series };
    },
    draw({ revision, series, contract }) {
      if (series) {
        breakoutRevision = revision;
        received = {
          series: new Map(series),
          contract: contract === undefined ? undefined : { name: contract },
        };
      }
      draw();
    },
  };
}
