import { switchGroup } from './group';

/** Lasting faults of the relays on the trader's computer. */
export interface RelayFaults {
  /** Nothing answers at their ports. */
  down: boolean;
  /** The relay runs, but the broker's own program doesn't. */
  twsClosed: boolean;
  /** The lists of accounts lack the first one, as while the relay or TWS is still signing in. */
  unlisted: boolean;
  /** The IBKR relay is too old, until the connector updates it. */
  old: boolean;
  /** IBKR refuses the live trades of stocks. */
  denyTicks: boolean;
  /** IBKR has only the last weeks of stocks. */
  shortStocks: boolean;
  /** IBKR refuses the history of replays: it doesn't know the leading expiry, or it is asked too often. */
  replayRefusal: 'none' | 'contract' | 'pacing';
  /** Rithmic gives up on more than a day of minutes. */
  longWindows: boolean;
  /** Rithmic's history lacks the minutes from 11:00 to 11:30 New York of every day. */
  historyHole: boolean;
  /** The desktop connector isn't installed. */
  noConnector: boolean;
}

const sound: RelayFaults = {
  down: false,
  twsClosed: false,
  unlisted: false,
  old: false,
  denyTicks: false,
  shortStocks: false,
  replayRefusal: 'none',
  longWindows: false,
  historyHole: false,
  noConnector: false,
};

/** The switches of the relays. */
export const relaySwitches = switchGroup({
  title: 'Relays',
  sound,
  labels: {
    down: 'not running',
    twsClosed: 'TWS closed',
    unlisted: 'first account not listed',
    old: 'IBKR relay too old',
    denyTicks: 'refuse stock trades',
    shortStocks: 'short history of stocks',
    replayRefusal: { label: 'IBKR refuses replays', choices: ['none', 'contract', 'pacing'] },
    longWindows: 'Rithmic times out on long histories',
    historyHole: 'Rithmic history lacks 11:00 to 11:30',
    noConnector: 'no desktop connector',
  },
  actions: {
    recode: 'New relay codes',
    restream: 'Restart their streams',
    resetConnector: 'The connector forgets its sign-in',
  },
  links: { '/relays/codes': 'Codes in their windows' },
});
