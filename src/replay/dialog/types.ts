import type { Contract } from '../../feeds/types';
import type { ReplayContractChoice } from '../data/replay-contract';
import type { ReplayData } from '../data/types';

/** The live side, as it stands when it is asked. */
export interface LiveConnection {
  contract?: Contract;
  token?: string;
  /** The chart's feed. */
  provider: string;
  /** Time of the last live price. */
  lastTime?: number;
}

/** What the trader asks for. */
export interface ReplayRequest {
  start: number;
  /** Infinite for "until the next roll". */
  minutes: number;
  /** Candles before the start. */
  count: number;
  /** Key of the unit to show. */
  frame: string;
  /** Of a broker. */
  instrument: string;
  resolution: '1m' | '1s';
  /** Id of the chosen contract; empty for the one that led at the start. */
  expiry: string;
}

/** What the dialog offers for a broker. */
export interface BrokerOffer {
  name: string;
  instruments: readonly string[];
  /** The one to propose for the live chart's contract. */
  nearestInstrument(contract: Contract | undefined): string;
  hasSeconds: boolean;
  /** Id of the dialog that `connect` opens. */
  dialogId: string;
  /** Absent in a window that links no accounts. */
  connect?(): void;
}

/** Where a replay's bars can come from; `id` is the value of its option in the list of sources. */
export interface ReplaySource {
  id: string;
  broker?: BrokerOffer;
  /** The status line while nothing is being loaded. */
  describe(resolution: ReplayRequest['resolution']): string;
  expiries(instrument: string, start: number): ReplayContractChoice[];
  /** Why nothing can be loaded now. */
  refusal?(): string | undefined;
  /** Gives the replay, or the text that says why the range has none. `say` tells how far it is. */
  load(
    request: ReplayRequest,
    signal: AbortSignal,
    say: (text: string) => void,
  ): Promise<ReplayData | string>;
}

/** How far the selected tick files reach. */
export interface FileReach {
  first: number;
  /** The end of the last trade's second. */
  end: number;
  defaultStart: number;
  /** The next roll, when their contract is known. */
  maximumEnd?: number;
}
