/*
 * Remembers the worker's answers on the page, so that code can read them synchronously. A read
 * builds a key from the question, sends a request if the key is unknown, and returns what is there
 * at once. The keep methods later store the answer under the same key, after which the next read
 * finds it. Each kind of answer has its own map and limit.
 */
import { keepNewest } from '../bounded-map';
import type { PotAnswer, VarAnswer } from '../client';
import type { ArchiveRequest, BaselineRequest, VarRequest } from '../protocol';
import type { FastAverageReading, OutcomeQuery } from '../types';

/** What the worker has answered about the active archive. A read asks the worker the first time, and never waits. */
export interface ArchiveCaches {
  sample(query: OutcomeQuery): PotAnswer;
  baseline(revision: number, query: BaselineRequest['query']): FastAverageReading | undefined;
  losses(revision: number, query: VarRequest['query']): VarAnswer | undefined;
  keepSample(key: string, answer: PotAnswer): void;
  /** False when nobody asks for it any more. */
  keepBaseline(key: string, reading?: FastAverageReading): boolean;
  keepLosses(key: string, answer: VarAnswer): void;
  clear(): void;
}

const sampleLimit = 160;
const lossLimit = 24;
const baselineLimit = 48;

/** Empty caches, which ask through `send`. */
export function createArchiveCaches(send: (request: ArchiveRequest) => void): ArchiveCaches {
  const samples = new Map<string, PotAnswer>();
  const losses = new Map<string, VarAnswer>();
  const baselines = new Map<string, FastAverageReading | undefined>();

  return {
    sample(query) {
      // The key is the JSON text, so two equal queries with their fields in another order would
      // count as different questions.
      const key = JSON.stringify(query);
      const known = samples.get(key);
      // A pending entry counts as known, which keeps repeated reads from sending the question
      // again.
      if (!known) send({ key, query });
      const answer = known ?? { pending: true };
      keepNewest(samples, key, answer, Infinity);
      return answer;
    },
    baseline(revision, query) {
      const key = JSON.stringify([revision, query]);
      // Tests for the key, not the value, because undefined is stored both while waiting and when
      // there is no reading.
      if (!baselines.has(key)) {
        keepNewest(baselines, key, undefined, baselineLimit);
        send({ type: 'fast-average-baseline', key, query });
      }
      return baselines.get(key);
    },
    losses(revision, query) {
      const key = JSON.stringify([revision, query]);
      if (!losses.has(key)) {
        keepNewest(losses, key, { pending: true }, lossLimit);
        send({ type: 'position-var', key, query });
      }
      return losses.get(key);
    },
    keepSample(key, answer) {
      keepNewest(samples, key, answer, Infinity);
      // Questions that are still being counted don't take the place of answers.
      const finished = [...samples].filter(([, { pending }]) => !pending);
      // With 162 finished answers the slice holds the first 2; with 160 or fewer it is empty.
      for (const [oldest] of finished.slice(0, -sampleLimit)) samples.delete(oldest);
    },
    keepBaseline(key, reading) {
      // A key that was pushed out or cleared isn't brought back by a late reply.
      if (!baselines.has(key)) return false;
      baselines.set(key, reading);
      return true;
    },
    keepLosses: (key, answer) => keepNewest(losses, key, answer, lossLimit),
    clear() {
      samples.clear();
      losses.clear();
      baselines.clear();
    },
  };
}
