import { androidSwitches } from './switches/android';
import { brokerSwitches } from './switches/broker';
import { browserSwitches } from './switches/browser';
import { ctraderSwitches } from './switches/ctrader';
import { eodhdSwitches } from './switches/eodhd';
import { hubSwitches } from './switches/hubs';
import { marketSwitches } from './switches/market';
import { miniChartSwitches } from './switches/mini-charts';
import { pressSwitches } from './switches/press';
import { relayOrderSwitches } from './switches/relay-orders';
import { relaySwitches } from './switches/relays';
import { releaseSwitches } from './switches/releases';

/** Every group of switches, in the order of `/desk`. */
export const groups = {
  market: marketSwitches,
  hubs: hubSwitches,
  broker: brokerSwitches,
  android: androidSwitches,
  relays: relaySwitches,
  relayOrders: relayOrderSwitches,
  miniCharts: miniChartSwitches,
  ctrader: ctraderSwitches,
  press: pressSwitches,
  eodhd: eodhdSwitches,
  releases: releaseSwitches,
  browser: browserSwitches,
};

type Groups = typeof groups;
type GroupName = keyof Groups;

/** How the switches of each group stand. */
export type Switches = { [Name in GroupName]: Groups[Name]['sound'] };

/** What can be done once. */
export type FaultAction = { [Name in GroupName]: keyof NonNullable<Groups[Name]['actions']> }[GroupName];

/** A fault of the REST answers. The first one that fits a request is used. */
export interface AnswerFault {
  /** The path that it hits, such as "/History/retrieveBars"; every path without one. */
  path?: string;
  /** How many answers it spoils; all of them without a number. */
  times?: number;
  /** Wait before the answer, in ms of the played time. Alone, the right answer comes late. */
  delay?: number;
  /** An HTTP status without a body, such as 401, 403, 429 or 500. */
  status?: number;
  /** A refusal with HTTP 200 and this code of the service. */
  errorCode?: number;
  errorMessage?: string;
  /**
   * No answer at all, one that is not what the caller may expect, or a connection that ends without one. Of a placement
   * also: accepted and then rejected by an event, or accepted without its id. Of a relay also: wrong ids of a bracket, or its own doubt.
   */
  answer?: 'silence' | 'malformed' | 'cut' | 'rejected' | 'no-id' | 'wrong-ids' | 'uncertain';
  /** The broker carries the request out at once: only its answer is late or spoiled. */
  done?: boolean;
}

/** A change of the faults: what is absent stays as it is. */
export type FaultChange = { [Name in GroupName]?: Partial<Switches[Name]> } & {
  answers?: AnswerFault[];
  now?: FaultAction;
};

/** The switches that make the simulated world fail as the real one does. As JSON they are their state. */
export interface Faults extends Switches {
  answers: AnswerFault[];
  set(change: FaultChange): void;
  /** Everything works again. */
  clear(): void;
  onAction(listener: (action: FaultAction) => void): void;
  /** The fault that hits a request for a path; counts it. */
  take(path: string): AnswerFault | undefined;
}

const names = Object.keys(groups) as GroupName[];

const soundSwitches = () =>
  Object.fromEntries(names.map(name => [name, structuredClone(groups[name].sound)])) as Switches;

/** Makes the faults of a world in which everything works. */
export function createFaults(): Faults {
  const listeners = new Set<(action: FaultAction) => void>();
  const faults: Faults = {
    answers: [],
    ...soundSwitches(),
    set(change) {
      if (change.answers) faults.answers = change.answers.map(fault => ({ ...fault }));
      for (const name of names) Object.assign(faults[name], change[name]);
      if (change.now) for (const listener of listeners) listener(change.now);
    },
    clear: () => faults.set({ answers: [], ...soundSwitches() }),
    onAction: listener => void listeners.add(listener),
    take(path) {
      const fault = faults.answers.find(known => (known.path ?? path) === path && known.times !== 0);
      if (fault?.times) fault.times--;
      return fault;
    },
  };
  return faults;
}
