import { errorStatus, historyRequest, retrieveBars } from '../../feeds/history-request';
import { mergeBars } from '../../market-time/candles/bars';
import { normalizeLiveDays } from '../../market-time/candles/live-daily';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { isCancelled } from '../../shell/net/failures';
import type { ComparisonRequest, ComparisonSource } from './requests';

const failurePause = 3 * minute;
const tooManyRequests = 429;
/** Who moves through the past passes many windows: only the one at which he stops is loaded. */
const settling = 250;

/** The bars of a contract and a unit, live or of the past, as they were last loaded. */
interface Entry {
  bars: readonly Bar[];
  /** The cutoff up to which the bars are complete. */
  readAt?: number;
  /** The cutoff of the last try, and when that was. */
  cutoff: number;
  triedAt: number;
  error: boolean;
  /** The contract that gave the bars. */
  source?: Pick<ComparisonRequest, 'id' | 'contractName'>;
}

/** The bars of the compared contracts from VevozudU's history. */
export interface ComparisonHistory {
  readonly loading: boolean;
  /** Loads what is missing for some requests and forgets the rest; without a token everything is forgotten. */
  follow(requests: readonly ComparisonRequest[], token: string | undefined): void;
  /** A request with what is known for it. */
  read(request: ComparisonRequest): ComparisonSource;
}

const placeOf = ({ id, span }: ComparisonRequest) =>
  JSON.stringify([id, span.frame.key, span.past ? 'past' : 'live']);

/** Whether both ask for the same: live that goes on, in the past it is one window. */
const isSame = (one: ComparisonRequest, other: ComparisonRequest) =>
  placeOf(one) === placeOf(other) && (!one.span.past || one.span.cutoff === other.span.cutoff);

function isDue({ span }: ComparisonRequest, entry: Entry | undefined): boolean {
  if (!entry) return true;
  if (span.past && span.cutoff !== entry.cutoff) return true;
  if (entry.error) return Date.now() - entry.triedAt >= failurePause;
  return !span.past && span.cutoff - entry.cutoff >= minute;
}

async function readBars(
  { span }: ComparisonRequest,
  source: NonNullable<Entry['source']>,
  before: Entry | undefined,
  token: string,
  signal: AbortSignal,
): Promise<Entry | undefined> {
  const { frame, past, cutoff, maxBars } = span;
  const length = frame.minutes! * minute;
  const known = before?.source?.id === source.id ? before.bars : [];
  const last = past ? undefined : known.at(-1);
  const start = Math.max(cutoff - 3 * maxBars * length, last ? last.time - 2 * length : 0);
  const request = historyRequest(frame, start, cutoff, maxBars, !past);
  const found = (await retrieveBars(source.id, request, token, signal)).filter(({ time }) => time <= cutoff);
  if (!found.length) return undefined;
  const bars = frame.key === '1d' ? normalizeLiveDays(found) : found;
  return {
    bars: past ? bars : mergeBars(known, bars, maxBars),
    readAt: cutoff,
    cutoff,
    triedAt: Date.now(),
    error: false,
    source,
  };
}

/** Makes an empty history; `changed` hears of everything that was loaded. */
export function createComparisonHistory(changed: () => void): ComparisonHistory {
  const entries = new Map<string, Entry>();
  let active: string | undefined;
  let loading: { requests: readonly ComparisonRequest[]; abort: AbortController } | undefined;

  function cancel(): void {
    loading?.abort.abort();
    loading = undefined;
  }

  /** Asks the contract of a request, then its alternate. */
  async function readRequest(request: ComparisonRequest, token: string, signal: AbortSignal) {
    const { id, contractName, alternate } = request;
    const before = entries.get(placeOf(request));
    const first = readBars(request, { id, contractName }, before, token, signal);
    if (!alternate) return first;
    const found = await first.catch(error => {
      if (isCancelled(error) || errorStatus(error) === tooManyRequests) throw error;
      return undefined;
    });
    return found ?? readBars(request, alternate, before, token, signal);
  }

  async function load(
    requests: readonly ComparisonRequest[],
    token: string,
    signal: AbortSignal,
  ): Promise<void> {
    if (requests.some(({ span }) => span.past)) await new Promise(done => setTimeout(done, settling));
    let isLimited = false;
    for (const request of requests) {
      if (signal.aborted) return;
      const { cutoff } = request.span;
      let entry: Entry | undefined;
      try {
        if (!isLimited) entry = await readRequest(request, token, signal);
      } catch (error) {
        isLimited = errorStatus(error) === tooManyRequests;
      }
      if (signal.aborted) return;
      const place = placeOf(request);
      const before = entries.get(place) ?? { bars: [] };
      entries.set(place, entry ?? { ...before, cutoff, triedAt: Date.now(), error: true });
    }
    loading = undefined;
    changed();
  }

  return {
    get loading() {
      return loading !== undefined;
    },

    follow(requests, token) {
      if (token !== active) {
        active = token;
        entries.clear();
        cancel();
      }
      if (!loading?.requests.every(each => requests.some(request => isSame(request, each)))) cancel();
      if (!token || loading) return;
      const due = requests.filter(
        (request, index) =>
          requests.findIndex(each => isSame(each, request)) === index &&
          isDue(request, entries.get(placeOf(request))),
      );
      if (!due.length) return;
      const wanted = new Set(requests.map(placeOf));
      for (const place of entries.keys()) if (!wanted.has(place)) entries.delete(place);
      const abort = new AbortController();
      loading = { requests: due, abort };
      void load(due, token, abort.signal);
    },

    read(request) {
      const { source, bars = [], readAt, error } = entries.get(placeOf(request)) ?? {};
      const loaded = entries.has(placeOf(request));
      return { ...request, ...source, bars, readAt, error, loaded };
    },
  };
}
