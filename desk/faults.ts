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
  /** No answer at all, or one that is not what the caller may expect. */
  answer?: 'silence' | 'malformed';
}

/** Lasting faults of the hubs. */
export interface HubFaults {
  /** Connections stay open and say nothing more. */
  silent: boolean;
  refuseHandshake: boolean;
  /** Hub methods whose subscription is refused, such as "SubscribeContractMarketDepth". */
  refuse: string[];
  /** Trades arrive this much late, in ms of the played time. */
  lateTrades: number;
  /** Trades are held for a second and come newest first. */
  reorderTrades: boolean;
  /** Trades happen, but the hub never tells. */
  loseTrades: boolean;
}

/** Lasting faults of the phone's native part, under the shipped pages. */
export interface AndroidFaults {
  /** Each answer to a web request comes up to this much late, so that they overtake one another; in ms. */
  late: number;
  /** No web request gets a reply. */
  offline: boolean;
  denyNotifications: boolean;
}

/** Lasting faults of the relays on the trader's computer. */
export interface RelayFaults {
  /** Nothing answers at their ports. */
  down: boolean;
  /** The relay runs, but the broker's own program doesn't. */
  twsClosed: boolean;
  /** The IBKR relay is too old, until the connector updates it. */
  old: boolean;
  /** IBKR refuses the live trades of stocks. */
  denyTicks: boolean;
  /** IBKR has only the last weeks of stocks. */
  shortStocks: boolean;
  /** The desktop connector isn't installed. */
  noConnector: boolean;
}

/** Lasting faults of the browser under the desktop pages. */
export interface BrowserFaults {
  /** The Finviz sites may not be read, until the trader allows them. */
  withholdFinviz: boolean;
  /** He says no when he is asked for them. */
  refuseFinviz: boolean;
  /** The browser can't ask him. */
  failPrompt: boolean;
}

/**
 * What can be done once: to all open hub connections, to all sessions, whose tokens then hold no longer, or to the relays,
 * which get new codes or lose their place in the stream.
 */
export type FaultAction = 'cut' | 'close' | 'junk' | 'expire' | 'recode' | 'restream';

/** A change of the faults: what is absent stays as it is. */
export interface FaultChange {
  answers?: AnswerFault[];
  hubs?: Partial<HubFaults>;
  android?: Partial<AndroidFaults>;
  relays?: Partial<RelayFaults>;
  browser?: Partial<BrowserFaults>;
  now?: FaultAction;
}

const soundHubs: HubFaults = {
  silent: false,
  refuseHandshake: false,
  refuse: [],
  lateTrades: 0,
  reorderTrades: false,
  loseTrades: false,
};

const soundAndroid: AndroidFaults = { late: 40, offline: false, denyNotifications: false };
const soundBrowser: BrowserFaults = { withholdFinviz: false, refuseFinviz: false, failPrompt: false };
const soundRelays: RelayFaults = {
  down: false,
  twsClosed: false,
  old: false,
  denyTicks: false,
  shortStocks: false,
  noConnector: false,
};

/** The switches that make the simulated world fail as the real one does. */
export class Faults {
  answers: AnswerFault[] = [];
  hubs: HubFaults = { ...soundHubs };
  android: AndroidFaults = { ...soundAndroid };
  relays: RelayFaults = { ...soundRelays };
  browser: BrowserFaults = { ...soundBrowser };
  private readonly listeners = new Set<(action: FaultAction) => void>();

  set({ answers, hubs, android, relays, browser, now }: FaultChange): void {
    if (answers) this.answers = answers.map(fault => ({ ...fault }));
    Object.assign(this.hubs, hubs);
    Object.assign(this.android, android);
    Object.assign(this.relays, relays);
    Object.assign(this.browser, browser);
    if (now) for (const listener of this.listeners) listener(now);
  }

  /** Everything works again. */
  clear(): void {
    this.set({
      answers: [],
      hubs: soundHubs,
      android: soundAndroid,
      relays: soundRelays,
      browser: soundBrowser,
    });
  }

  onAction(listener: (action: FaultAction) => void): void {
    this.listeners.add(listener);
  }

  /** The fault that hits a request for a path; counts it. */
  take(path: string): AnswerFault | undefined {
    const fault = this.answers.find(known => (known.path ?? path) === path && known.times !== 0);
    if (fault?.times) fault.times--;
    return fault;
  }
}
