import type { Bar } from '../../market-time/types';
import { type ChartFeedEvent, type ChartFeedReply, checkEvents, type SeedDetails } from './feed-reply';
import { RelayError } from './relay-error';

/** How far the stream of a chart feed has come. */
export interface FeedStream {
  epoch?: string;
  since: number;
  /** The chart has had its first minutes, or does without them. */
  seeded: boolean;
  /** Time of the latest trade that counts as live. */
  lastTrade: number;
  /** The history has come whole. */
  complete: boolean;
  nextHistory: number;
  revision?: number;
  /** How many minutes the chart took over the last time. */
  received: number;
  /** The chart refused all minutes that came. */
  allRefused: boolean;
}

/** A stream of which nothing has come yet. */
export const freshStream = (epoch?: string): FeedStream => ({
  epoch,
  since: 0,
  seeded: false,
  lastTrade: 0,
  complete: false,
  nextHistory: 0,
  received: 0,
  allRefused: false,
});

/** Whether it is time to ask for the history. */
export const wantsHistory = ({ seeded, complete, nextHistory }: FeedStream): boolean =>
  !seeded || (!complete && Date.now() >= nextHistory);

/** Notes a newer history of the relay, which has to be read again. */
function followRevision(stream: FeedStream, { historyRevision }: ChartFeedReply): number | undefined {
  if (!Number.isSafeInteger(historyRevision) || historyRevision! < 0) return undefined;
  const { revision, complete } = stream;
  if (revision === undefined ? complete : historyRevision! > revision) {
    stream.complete = false;
    stream.nextHistory = 0;
  }
  return historyRevision;
}

/** Seeds the chart with the minutes of an answer. `asked` tells whether the poll asked for them. */
export function takeHistory(
  stream: FeedStream,
  reply: ChartFeedReply,
  { verified, asked }: { verified: boolean; asked: boolean },
  seed: (rows: readonly Bar[], details: SeedDetails) => number,
): void {
  const revision = followRevision(stream, reply);
  const isList = Array.isArray(reply.bars);
  if (!stream.seeded && reply.historyReady && !isList)
    throw new RelayError('Historique du graphique manquant.');
  const rows = isList ? reply.bars! : [];
  // An empty chart takes live trades without minutes, and minutes before the relay has all of them.
  const isFirst = !stream.seeded && Boolean(reply.historyReady || reply.events.length);
  if (isFirst || (rows.length && !stream.complete)) {
    const count = seed(rows, {
      initial: !stream.seeded,
      historyCutoff: reply.historyCutoff,
      ...(verified && { historyDelayed: reply.historyDelayed === true }),
    });
    stream.seeded = true;
    stream.allRefused = rows.length > 0 && count === 0;
    if (count) stream.received = count;
    stream.complete = count > 0 && !reply.historyError && !reply.historyPending;
    stream.revision = revision ?? stream.revision;
  }
  if (stream.complete || !asked) return;
  const isEmpty = reply.historyReady && !rows.length;
  stream.nextHistory = Date.now() + (reply.historyError || isEmpty ? 5000 : 1000);
}

/** Gives the chart the trades of an answer, once it has its minutes. */
export function takeTrades(
  stream: FeedStream,
  reply: ChartFeedReply,
  { verified, hasProblem, now }: { verified: boolean; hasProblem: boolean; now: number },
  receive: (event: ChartFeedEvent) => boolean,
): void {
  if (!stream.seeded) return;
  checkEvents(reply, stream.since, now);
  // A verified stock's real trades may come with a later refusal: they are drawn, but don't count as live.
  const events = !hasProblem || verified ? reply.events : [];
  for (const event of events) {
    const applied = receive(event);
    if (applied && !hasProblem) stream.lastTrade = Math.max(stream.lastTrade, event.time);
  }
  stream.since = reply.sequence;
}
