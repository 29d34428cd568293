/*
 * Answers a group of small chart series in one request. Each series is kept between requests with
 * its bars and a revision, and the caller names the revisions it already has, so that their bars
 * can be left out. A new series is pending at first; later requests load it, a limited number at a
 * time, and then only read on from its last bar. A restream forgets the series, which gives them
 * new revisions and loads them again.
 */
import { randomBytes } from 'node:crypto';
import { calendarDay, globexSession, minute } from '../../src/market-time/time/clock';
import { sessionBars, sessionReach } from '../market/session-bars';
import type { TapeBar } from '../market/tape';
import type { ServiceWorld } from '../world';
import { type RelayInstrument, stockHours } from './instruments';
import type { RelayAnswer } from './trading/requests';

/** One series as the relay holds it. */
interface Subscription {
  /**
   * A random part of the revision. A series that starts over counts from 0 again, and without this
   * its revision could equal one that the caller still holds for other bars.
   */
  epoch: string;
  counter: number;
  askedAt: number;
  /** Up to when the bars have been read. */
  until?: number;
  bars: TapeBar[];
}

const units = [1, 5, 15, 30, 60, 1440];
const twsDelay = 300;
const marketDelay = 15 * minute;
/** TWS sends its updates a few times a second. */
const updatePace = 250;

function readBars(
  instrument: RelayInstrument,
  minutes: number,
  extended: boolean,
  from: number,
  until: number,
) {
  // Day bars are stored under the date of their session, and the next read starts from that date.
  // A Globex session opens on the evening before, so the start moves back six hours to take the
  // opening in.
  if (minutes === 1440)
    return instrument
      .bars({ days: 1 }, from - calendarDay / 4, until, Infinity)
      .map(bar => ({ ...bar, time: globexSession(bar.time).date }));
  if (instrument.kind === 'stock') return sessionBars(instrument, { minutes, extended, from, until });
  return instrument.bars({ ms: minutes * minute }, from, until, Infinity);
}

/** The relay's groups of mini charts: each series has a revision, and only bars that the caller lacks are sent. */
export function createMiniCharts(
  { clock, contracts, faults }: ServiceWorld,
  find: (symbol: string) => RelayInstrument | undefined,
) {
  const subscriptions = new Map<string, Subscription>();
  /** Histories come one after the other, so that no answer takes long. */
  let loadsLeft = 0;
  faults.onAction(action => {
    if (action === 'restream') subscriptions.clear();
  });

  function instrumentOf(symbol: string): RelayInstrument | undefined {
    if (symbol === faults.miniCharts.refused) return undefined;
    const lead = contracts.available.find(one => one.activeContract && one.symbolId === 'F.US.MNQ');
    return find(symbol === 'MNQ' ? lead!.name : symbol);
  }

  function row(symbol: string, minutes: number, instrument: RelayInstrument, query: URLSearchParams) {
    const now = clock.now();
    const replayEnd = Number(query.get('replayEnd')) || undefined;
    const isStock = instrument.kind === 'stock';
    const extended = isStock && minutes < 1440 && query.get('hours') !== 'regular';
    const { delayed, barless } = faults.miniCharts;
    // Whatever changes the bars is part of the key, so a switched fault or another replay end
    // makes a series of its own instead of mixing bars.
    const key = [symbol, minutes, extended, replayEnd, delayed, barless === symbol].join();
    if (!subscriptions.has(key))
      subscriptions.set(key, { epoch: randomBytes(4).toString('hex'), counter: 0, askedAt: now, bars: [] });
    const series = subscriptions.get(key)!;

    // The count goes down only for a series that has no bars read yet and has waited its 300 ms.
    // With one load left, the first such row loads and the second stays pending until a later
    // request.
    const pending = series.until === undefined && (now - series.askedAt < twsDelay || loadsLeft-- <= 0);
    const until = Math.min(replayEnd ?? Infinity, now - (delayed ? marketDelay : 0));
    const isDue = series.until === undefined || until - series.until >= updatePace;
    if (!pending && !faults.relays.twsClosed && isDue) {
      // A replay adds one day of bars: at 5 minutes that is 100 + 288 = 388.
      const count = (minutes === 1440 ? 420 : 100) + (replayEnd ? 1440 / minutes : 0);
      const reach = minutes === 1440 ? 640 * calendarDay : sessionReach(minutes, count);
      // The last bar is read again, because it may have been still forming. If A and B are held
      // and the read gives a longer B and a new C, the series becomes A, B, C with the new B.
      const from = series.bars.at(-1)?.time ?? until - reach;
      const fresh = readBars(instrument, minutes, extended, from, until);
      // The first load raises the counter even if it finds no bars. After that, a read that gives
      // just the same last bar leaves the revision as it is, and the caller isn't sent the bars
      // again.
      if (series.until === undefined || JSON.stringify(fresh) !== JSON.stringify(series.bars.slice(-1))) {
        series.bars = [...series.bars.slice(0, -1), ...fresh].slice(-count);
        series.counter++;
      }
      series.until = until;
    }

    const revision = `${series.epoch}-${series.counter}`;
    const isKnown = query.get('known')?.split(',').includes(`${symbol}:${revision}`);
    return {
      symbol,
      revision,
      contract: instrument.contract,
      pending,
      ...(delayed && { delayed, delayCode: 10167 }),
      ...(isStock && { hours: extended ? 'extended' : 'regular' }),
      ...(!isKnown && { bars: series.bars }),
      ...(!isKnown && isStock && { regularHours: stockHours(until).regularHours }),
    };
  }

  return (query: URLSearchParams, relayVersion: string): RelayAnswer => {
    if (faults.miniCharts.noGroups) return { status: 404, body: {} };
    const asked = (query.get('series') ?? '').split(',').map(text => {
      const [symbol, unit] = text.split(':');
      return { symbol, minutes: Number(unit), instrument: instrumentOf(symbol) };
    });
    // One invalid series refuses the whole group, before any row is stored or loaded. A missing
    // list ends here too, as its unit becomes NaN.
    if (asked.some(({ minutes, instrument }) => !instrument || !units.includes(minutes)))
      return { status: 400, body: { error: 'Mini-graphique IBKR invalide.' } };
    loadsLeft = query.has('replayEnd') ? 4 : 1;
    return {
      body: {
        provider: 'IBKR',
        connected: !faults.relays.twsClosed,
        relayVersion,
        ...(query.has('replayEnd') && { replayEnd: Number(query.get('replayEnd')) }),
        rows: asked.map(({ symbol, minutes, instrument }) => row(symbol, minutes, instrument!, query)),
      },
    };
  };
}
