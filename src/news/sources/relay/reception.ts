import { fieldsOf } from '../../../shell/values/records';
import { codesOf, type NewsTransport, type RelayNewsSnapshot } from './snapshot';

/** What the relay has received of one provider. */
export interface Reception {
  liveRequested: boolean;
  liveReceived: number;
  historicalReceived: number;
  headlines: number;
  liveHealthyRequests: number;
  liveErrors: number[];
  historicalErrors: number[];
  lastLiveReceived?: number;
  lastPublished?: number;
  waitingForLine: boolean;
}

/** When a state of the relay is judged, when it came, and how. */
export interface RelayMoment {
  now?: number;
  receivedAt?: number;
  transport?: NewsTransport;
}

/** A stream without an event for so long is dead. */
export const silenceLimit = 25_000;

const rightsCodes = [354, 10089, 10090, 10167, 10168];

/** Whether TWS refused for want of market-data or API rights. */
export const lacksRights = (errors: readonly number[]): boolean =>
  errors.some(code => rightsCodes.includes(code));

/** A time that has come; nothing for any other value. */
export const pastTime = (value: unknown, now: number): number | undefined =>
  typeof value === 'number' && value > 0 && value <= now ? value : undefined;

/** For how many ms the stream has been silent; for ever when the news don't come by a stream. */
export const streamSilence = (transport: NewsTransport | undefined, now: number): number =>
  now - ((transport?.kind === 'stream' && pastTime(transport.lastPacket, now)) || Number.NEGATIVE_INFINITY);

/** Whether a state is too old to prove anything. */
export const isStale = (receivedAt: number | undefined, now: number): boolean =>
  !(now - (pastTime(receivedAt, now) ?? Number.NaN) <= 30_000);

const count = (value: unknown) => (Number.isSafeInteger(value) ? Math.max(0, value as number) : 0);

/** The reception of a provider, checked; an empty one where the relay tells none. */
export function receptionOf(
  snapshot: Partial<RelayNewsSnapshot> | undefined,
  code: string,
  now: number,
): Reception {
  const told = fieldsOf(snapshot?.providerStates?.[code]);
  return {
    liveRequested: told.liveRequested === true,
    liveReceived: count(told.liveReceived),
    historicalReceived: count(told.historicalReceived),
    headlines: count(told.headlines),
    liveHealthyRequests: count(told.liveHealthyRequests),
    liveErrors: codesOf(told.liveErrors),
    historicalErrors: codesOf(told.historicalErrors),
    lastLiveReceived: pastTime(told.lastLiveReceived, now),
    lastPublished: pastTime(told.lastPublished, now),
    waitingForLine: told.waitingForLine === true,
  };
}
