import { switchGroup } from './group';

/** Lasting faults of what feeds the mini charts. */
export interface MiniChartFaults {
  /** The IBKR relay lacks the route of the groups, or that of the history. */
  noGroups: boolean;
  noHistory: boolean;
  /** A group with this symbol in it is refused. */
  refused: 'none' | 'TSLA' | 'MNQ';
  /** The rows of the groups are a quarter of an hour late. */
  delayed: boolean;
  /** TWS never delivers a page of a stock's history. */
  pendingPages: boolean;
  /** IBKR has neither a candle nor a trade of this stock. */
  barless: 'none' | 'AAPL';
  /** Finviz Elite says that its candles are delayed, or lacks the current minute. */
  elite: 'live' | 'delayed' | 'short';
}

const sound: MiniChartFaults = {
  noGroups: false,
  noHistory: false,
  refused: 'none',
  delayed: false,
  pendingPages: false,
  barless: 'none',
  elite: 'live',
};

/** The switches of the mini charts' sources. */
export const miniChartSwitches = switchGroup({
  title: 'Mini charts',
  sound,
  labels: {
    noGroups: 'the relay has no groups',
    noHistory: 'the relay has no history',
    refused: { label: 'the relay refuses a symbol', choices: ['none', 'TSLA', 'MNQ'] },
    delayed: 'delayed rows',
    pendingPages: 'pages of stocks never come',
    barless: { label: 'IBKR has no bar of', choices: ['none', 'AAPL'] },
    elite: { label: 'candles of Finviz Elite', choices: ['live', 'delayed', 'short'] },
  },
});
