import { globexSession } from '../time/clock';
import { tickPrice } from './price-grid';

/** The volume traded at each price of one trading day. */
export interface SessionProfile {
  firstTrade: number;
  lastTrade: number;
  /** The price with the most volume. */
  poc: number;
  /** Volume at a tick index, 0 when it was not traded. */
  volumeAtTick(tick: number): number;
  /** The traded tick indices, in the order first traded. */
  tradedTicks(): number[];
}

/** The running volume profile of the newest futures trading day. */
export interface SessionVolume {
  /** Counts a trade; trades outside an open session and of an older day are ignored. */
  add(price: number, volume: number, time: number): void;
  /** The profile, whatever its day; nothing before the first trade. */
  lastProfile(): SessionProfile | undefined;
  /** The price with the most volume, when the profile is that of the trading day of `now`. */
  read(now: number): { price: number; volume: number; firstTrade: number } | undefined;
}

/** An empty profile on a contract's price grid. */
export function createSessionVolume(tickSize: number): SessionVolume {
  const volumes = new Map<number, number>();
  let date = -Infinity;
  let lastMinute = NaN;
  let session = { date: -Infinity, open: false };
  let poc: { price: number; volume: number } | undefined;
  let firstTrade = NaN;
  let lastTrade = NaN;

  return {
    add(price, volume, time) {
      if (!Number.isFinite(price) || !Number.isFinite(time) || !(volume > 0 && volume < Infinity)) return;
      const minute = Math.floor(time / 60_000);
      if (minute !== lastMinute) {
        lastMinute = minute;
        session = globexSession(time);
      }
      if (!session.open || session.date < date) return;
      if (session.date > date) {
        date = session.date;
        volumes.clear();
        poc = undefined;
        firstTrade = lastTrade = time;
      }
      if (time < firstTrade) firstTrade = time;
      if (time > lastTrade) lastTrade = time;

      const tick = tickSize > 0 ? Math.round(price / tickSize) : price;
      const total = (volumes.get(tick) ?? 0) + volume;
      volumes.set(tick, total);
      // Totals only grow, so the level just traded is the only one that can take the lead.
      if (poc && total < poc.volume) return;
      const level = tickSize > 0 ? tickPrice(tick, tickSize) : price;
      if (!poc) poc = { price: level, volume: total };
      else if (total > poc.volume || level < poc.price) {
        poc.price = level;
        poc.volume = total;
      }
    },
    lastProfile() {
      if (!poc) return undefined;
      return {
        firstTrade,
        lastTrade,
        poc: poc.price,
        volumeAtTick: tick => volumes.get(tick) ?? 0,
        tradedTicks: () => [...volumes.keys()],
      };
    },
    read(now) {
      return poc && globexSession(now).date === date ? { ...poc, firstTrade } : undefined;
    },
  };
}
