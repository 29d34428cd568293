/*
 * Decides what is announced next and keeps anything from being repeated too soon. Callers feed it
 * with the `observe` methods, then take one item at a time; the `has` methods ask the same
 * question without using the item up. News waits in a queue until it is said or expires, whereas
 * bias and signals are replaced by each reading. Nothing runs on a timer: every time limit is
 * checked against the `now` that is passed in.
 */
import type { VoicePart } from '../../arguments/types';
import type { LiveReading, PublishedNews } from '../types';
import { currentRealtimeNews, type NewsCall, newsCall } from './news';

/** A changed bias is said once it has held this long. */
const biasHold = 3000;
/**
 * Much longer than `newsLife`, so a publication has expired before its id is forgotten and the
 * same row can't return.
 */
const newsMemory = 900_000;
const signalMemory = 256;

/** What has become worth saying and hasn't been said. */
export interface RealtimeVoiceCalls {
  reset(keepNews?: boolean): void;
  observeMarket(reading: LiveReading | undefined, now: number): void;
  observeNews(news: readonly PublishedNews[], now: number): void;
  hasNews(now: number): boolean;
  /** The most important publication; it isn't given again. */
  nextNews(now: number): NewsCall | undefined;
  hasTechnical(now: number): boolean;
  /** The bias, else the most important signal; it isn't given again. */
  nextTechnical(now: number): VoicePart | undefined;
}

/** The queue of the real-time announcements. `includes` leaves out what the trader doesn't want to hear. */
export function createRealtimeVoiceCalls(
  includes: (part: VoicePart) => boolean = () => true,
): RealtimeVoiceCalls {
  const saidSignals = new Set<string | undefined>();
  const saidNews = new Map<string, number>();
  const pendingNews = new Map<string, NewsCall>();
  let bias: { part: VoicePart; since: number } | undefined;
  // An object rather than a bare id, so that "nothing said yet" differs from a said bias without
  // an id.
  let saidBias: { id?: string } | undefined;
  let signals: readonly VoicePart[] = [];

  // The highest priority first, then the oldest. A call that `includes` refuses stays pending
  // until it expires, and can still be given if the answer changes.
  function bestNews(now: number): NewsCall | undefined {
    return [...pendingNews.values()]
      .filter(call => currentRealtimeNews(call, now) && includes(call))
      .sort((a, b) => b.priority - a.priority || a.time - b.time)[0];
  }

  // The first bias is due at once; a later one must differ from the last one said and have held
  // for `biasHold`.
  function dueBias(now: number): VoicePart | undefined {
    if (!bias || bias.part.id === saidBias?.id || !includes(bias.part)) return undefined;
    return !saidBias || now - bias.since >= biasHold ? bias.part : undefined;
  }
  // The first unsaid signal in the order of the reading; nothing is sorted here, so the reading
  // must bring the most important first.
  const dueSignal = () => signals.find(signal => !saidSignals.has(signal.id) && includes(signal));

  return {
    reset(keepNews = false) {
      saidSignals.clear();
      bias = undefined;
      saidBias = undefined;
      signals = [];
      // Keeping the news also keeps the memory of what was said, so it isn't repeated after the
      // reset.
      if (keepNews) return;
      saidNews.clear();
      pendingNews.clear();
    },
    observeMarket(reading, now) {
      const part = reading?.bias;
      // The same id keeps its start time but takes the newest part. A reading without a bias
      // clears it, and the wait begins again.
      bias = part && { part, since: part.id === bias?.part.id ? bias!.since : now };
      signals = reading?.signals ?? [];
    },
    observeNews(news, now) {
      for (const [id, until] of saidNews) if (until <= now) saidNews.delete(id);
      for (const row of news) {
        const call = currentRealtimeNews(row, now) ? newsCall(row) : undefined;
        if (call && !saidNews.has(call.id) && !pendingNews.has(call.id)) pendingNews.set(call.id, call);
      }
      for (const [id, call] of pendingNews) if (!currentRealtimeNews(call, now)) pendingNews.delete(id);
    },
    hasNews: now => bestNews(now) !== undefined,
    nextNews(now) {
      const call = bestNews(now);
      if (!call) return undefined;
      pendingNews.delete(call.id);
      saidNews.set(call.id, now + newsMemory);
      return call;
    },
    hasTechnical: now => (dueBias(now) ?? dueSignal()) !== undefined,
    nextTechnical(now) {
      // A due bias goes before any signal; the signal isn't marked as said and can follow on the
      // next call.
      const due = dueBias(now);
      if (due) {
        saidBias = { id: due.id };
        return due;
      }
      const signal = dueSignal();
      if (!signal) return undefined;
      saidSignals.add(signal.id);
      // A Set keeps the order of insertion, so its first value is the oldest.
      if (saidSignals.size > signalMemory) saidSignals.delete(saidSignals.values().next().value);
      return signal;
    },
  };
}
