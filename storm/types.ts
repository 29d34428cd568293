import type { Book } from '../desk/broker/book';
import type { ActionResult } from '../src/trading/action-result';
import type { StayingWarning } from '../src/trading/dangers/dangers';
import type { RiskConfig } from '../src/trading/risk/types';
import type { Owner, PlayedTime } from './played-time';

/** A text for the trader, and when he got it. */
export interface Told {
  time: number;
  text: string;
  /** The line on the screen that an alarm belongs to, where the stage can tell. */
  line?: string;
}

/** A window of the panel, open or closed, as the judge sees it and as the trader uses it. */
export interface StormWindow {
  name: string;
  owner: Owner;
  openedAt: number;
  /** What it rang. */
  alarms: Told[];
  messages: Told[];
  /** What stays on its screen. */
  warnings(): Pick<StayingWarning, 'key' | 'text' | 'urgent' | 'actions'>[];
  /** The page guards a position by itself: the price of its stop, and the contracts that it knows of. */
  localStop(): { price: number; held: number } | undefined;
  /** Prices arrive. */
  sees(): boolean;
  price(): number;
  /** When the last price came, where the stage can tell. */
  heardAt?(): number;
  /** It has a session; always, where the stage knows of none. */
  isSignedIn?(): boolean;
  /** The chart's account. */
  account(): string;
  /** The contracts that it knows of on the account that is judged. */
  shown(): number | undefined;
  /** It says that the account holds something which its chart doesn't show, where `shown` goes by the chart. */
  showsElsewhere?(): boolean;
  /** Does what a line of a run names; `follow` begins each thing that the trader asks for. */
  click(name: string, words: string[], follow: Follow): void;
  /** Sets limits for the chart's account. */
  setRisk(change: Partial<RiskConfig>): Promise<void>;
}

/** Begins an intent and waits for its result. */
export type Follow = (
  kind: Intent['kind'],
  work: (intent: Intent) => Promise<ActionResult>,
  order?: string,
) => void;

/** One thing that the trader asked for. */
export interface Intent {
  id: number;
  kind: 'entry' | 'exit' | 'reversal' | 'cancel' | 'protection';
  time: number;
  window: StormWindow;
  /** What the account held then, and what the window showed of it. */
  held: number;
  shown: number | undefined;
  account: string;
  /** Its side and size, where requests don't name their intent. */
  order?: string;
  /** It is one account's share of what was asked for a group. */
  isGrouped?: boolean;
  /** How often it was confirmed; each time has a result in the end. */
  tries: number;
  results: ActionResult[];
  /** When the first of them came. */
  answeredAt?: number;
}

/** A request that reached the broker and could change something there. */
export interface Arrival {
  time: number;
  /** For whoever reads a story. */
  what: string;
  /** It can only close: the broker's own close, or an order that was asked for as an exit. */
  exits: boolean;
  intent?: Intent;
  /** A strategy's own entry, which wants a flat contract. */
  isAutomatic?: boolean;
  /** Marks the orders that came of it; repeats of one request share it. */
  tag?: unknown;
  size?: number;
  account: string;
}

/** A broker with its books, and the browser in which the trader opens his windows. */
export interface Stage {
  time: PlayedTime;
  book: Book;
  account: string;
  symbol: string;
  /** Filled as requests arrive. */
  arrivals: readonly Arrival[];
  /** What the trader has asked for; the stage only reads it. */
  intents: Intent[];
  /** Lets the broker catch up with the time. */
  settle(): void;
  /** The contracts that the broker's own lists show now. */
  listed(): number;
  /** Nothing but these lists tells of a position: of one that came and went between two reads nobody hears. */
  tellsOnlyLists?: boolean;
  /** They have told of an order. */
  isListed(orderId: number): boolean;
  /** The broker's close opens nothing, so it needs no read. */
  closesBlindly: boolean;
  /** The account can't be read at present. */
  isUnreadable(): boolean;
  openWindow(owner: Owner, name: string): StormWindow;
  /** A window is gone with all its connections and locks. */
  closed(owner: Owner): void;
  /** What goes wrong outside, by the first word of a line. */
  weather: Record<string, (words: string[]) => void>;
  end(): void;
}

/** What the judge looks at. */
export interface Court extends Omit<Stage, 'openWindow' | 'closed' | 'weather' | 'end'> {
  windows: StormWindow[];
  /** The limits that the trader has set, and whether anything goes wrong at all. */
  rules: { contracts?: number; daily?: number; isOnce?: boolean; isCalm?: boolean };
}

/** How a run ended. */
export interface Outcome {
  breaches: string[];
  story: string[];
}

/** Plays a run; it may end as soon as a rule is broken. */
export type Play = (
  lines: readonly string[],
  options?: {
    tell?: boolean;
    until?: string;
    /** Looks as often as the judge, and hears how many lines have been played. */
    look?(court: Court, played: number): void;
  },
) => Promise<Outcome>;
