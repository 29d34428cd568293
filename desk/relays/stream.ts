import { randomUUID } from 'node:crypto';
import type { TapeTrade } from '../market/tape';
import { isRegular, type RelayInstrument } from './instruments';

const minute = 60_000;
const kept = 30_000;
/** Days of minutes that a relay has at once. */
const historySpan = 9 * 86_400_000;

interface NumberedTrade extends TapeTrade {
  seq: number;
}

/** The trades of one instrument as a relay numbers and keeps them. */
export class RelayStream {
  private epoch = randomUUID();
  private trades: NumberedTrade[] = [];
  private last = 0;
  private told: number;

  constructor(
    readonly instrument: RelayInstrument,
    private readonly extended: boolean,
    now: number,
  ) {
    // From the start of the minute, so that no minute lacks trades.
    this.told = Math.floor(now / minute) * minute - 1;
  }

  /** The relay lost its place: the numbers begin anew. */
  restart(): void {
    this.epoch = randomUUID();
    this.last = 0;
    this.trades = this.trades.map(trade => ({ ...trade, seq: ++this.last }));
  }

  private isShown(time: number): boolean {
    return this.instrument.kind !== 'stock' || this.extended || isRegular(time);
  }

  /** What a poll gets: the trades after `since`, and the minutes before them when asked. */
  read(since: number, history: boolean, now: number) {
    for (const trade of this.instrument.trades(this.told, now))
      if (this.isShown(trade.time)) this.trades.push({ ...trade, seq: ++this.last });
    this.told = now;
    this.trades.splice(0, this.trades.length - kept);

    const historyCutoff = Math.floor(now / minute) * minute;
    const first = this.trades[0]?.seq ?? this.last + 1;
    const fresh = this.trades.filter(({ seq, time }) => (since ? seq > since : time >= historyCutoff));
    const bars = history
      ? this.instrument
          .bars({ ms: minute }, now - historySpan, historyCutoff, 12_000)
          .filter(({ time }) => this.isShown(time))
      : undefined;
    return {
      epoch: this.epoch,
      sequence: this.last,
      gap: since > 0 && since < first - 1,
      events: fresh.map(({ seq, time, price, volume, bought }) => ({
        seq,
        time,
        price,
        volume,
        type: bought ? 0 : 1,
      })),
      historyRevision: 1,
      historyReady: true,
      historyCutoff,
      ...(bars && { bars }),
    };
  }
}
