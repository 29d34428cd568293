/*
 * Names the faults that a played day can meet and deals them out one at a time. An entry pairs a
 * name for the report with the change that play.ts hands to the desk's faults, which it clears
 * again before it deals the next. The dealer keeps its own pile and random source, so a seed
 * repeats its order only while the table keeps its entries and their order.
 */
import type { FaultChange } from '../../desk/faults';
import { Random } from '../../desk/random';

const history = '/History/retrieveBars';

/** What goes wrong in the course of a day, each for some minutes. */
const troubles: Record<string, FaultChange> = {
  'socket cut': { now: 'cut' },
  'hubs refuse': { now: 'close', hubs: { refuseHandshake: true } },
  'hubs silent': { hubs: { silent: true } },
  junk: { now: 'junk' },
  'trades lost': { hubs: { loseTrades: true } },
  'trades late': { hubs: { lateTrades: 4000, reorderTrades: true } },
  'no depth': { now: 'cut', hubs: { refuse: ['SubscribeContractMarketDepth'] } },
  'session ended': { now: 'expire', answers: [{ path: '/Auth/loginKey', status: 503, times: 2 }] },
  'history 429': { answers: [{ path: history, status: 429 }] },
  'history spoiled': { answers: [{ path: history, answer: 'malformed' }] },
  'history silent': { answers: [{ path: history, answer: 'silence', times: 2 }] },
  'service 500': { answers: [{ status: 500 }] },
  'no network': {
    now: 'cut',
    hubs: { refuseHandshake: true },
    answers: [{ answer: 'cut' }],
    android: { offline: true },
  },
  'order unanswered': { answers: [{ path: '/Order/place', answer: 'cut', done: true }] },
  'events lost': { broker: { loseEvents: true } },
  'events shuffled': { broker: { shuffleEvents: true, repeatEvents: true, eventSpread: 20_000 } },
  'lists late': { broker: { listLag: 8000, orderLag: 4000, eventDelay: 3000 } },
  'slow fills': { broker: { partialFills: 1, fillDelay: 15_000 } },
  'request limit': { broker: { requestsPerMinute: 5 } },
  'relays down': { relays: { down: true } },
  'TWS closed': { relays: { twsClosed: true } },
  'relays restart': { now: 'restream', miniCharts: { delayed: true } },
  'news cut': { now: 'cutNews', press: { relay: 'broken', socket: 'silent', feeds: 'html' } },
  'hostile story': { now: 'publishHostile', press: { quota: true } },
  'EODHD fails': { eodhd: { failure: 'too-many', socket: 'refuses' } },
};

/** Deals the troubles in an order that the seed fixes; all of them before any comes again. */
export function dealTroubles(seed: number): () => [name: string, change: FaultChange] {
  const random = new Random(seed);
  let left: [string, FaultChange][] = [];
  return () => {
    // A new array for each round, so that dealing empties the pile and not the table. The last
    // trouble of one round may also be the first of the next.
    if (!left.length) left = Object.entries(troubles);
    // Taking the entry out keeps it from coming twice in a round. With 25 left, a draw of 0.5
    // gives index 12, "no network", and 24 remain.
    return left.splice(Math.floor(random.next() * left.length), 1)[0];
  };
}
