/** A fault of the REST answers. The first one that fits a request is used. */
export interface AnswerFault {
  /** The path that it hits, such as "/History/retrieveBars"; every path without one. */
  path?: string;
  /** How many answers it spoils; all of them without a number. */
  times?: number;
  /** Wait before the answer, in ms. Alone, the right answer comes late. */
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

/** What can be done once to all open hub connections. */
export type HubAction = 'cut' | 'close' | 'junk';

/** A change of the faults: what is absent stays as it is. */
export interface FaultChange {
  answers?: AnswerFault[];
  hubs?: Partial<HubFaults>;
  now?: HubAction;
}

const soundHubs: HubFaults = {
  silent: false,
  refuseHandshake: false,
  refuse: [],
  lateTrades: 0,
  reorderTrades: false,
  loseTrades: false,
};

/** The switches that make the simulated world fail as the real one does. */
export class Faults {
  answers: AnswerFault[] = [];
  hubs: HubFaults = { ...soundHubs };
  private readonly listeners = new Set<(action: HubAction) => void>();

  set({ answers, hubs, now }: FaultChange): void {
    if (answers) this.answers = answers.map(fault => ({ ...fault }));
    Object.assign(this.hubs, hubs);
    if (now) for (const listener of this.listeners) listener(now);
  }

  /** Everything works again. */
  clear(): void {
    this.set({ answers: [], hubs: soundHubs });
  }

  onAction(listener: (action: HubAction) => void): void {
    this.listeners.add(listener);
  }

  /** The fault that hits a request for a path; counts it. */
  take(path: string): AnswerFault | undefined {
    const fault = this.answers.find(known => (known.path ?? path) === path && known.times !== 0);
    if (fault?.times) fault.times--;
    return fault;
  }
}
