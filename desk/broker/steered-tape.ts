import { type BarLength, type Instrument, Tape, type TapeBar, type TapeTrade, tick } from '../market/tape';

/** From this time on the tape lies so many ticks beside its own course, and may stand still. */
interface Turn {
  time: number;
  shift: number;
  held: boolean;
}

/** The tape itself, as no contract shifts it. */
const plain: Instrument = { offset: 0, volume: 'trades' };

/** The tape with a hand on it: its price can be moved and held, for the hubs, the histories and the brokers alike. */
export class SteeredTape extends Tape {
  private turns: Turn[] = [];

  /** The time of the newest move, which may lie a moment ahead of the clock. */
  get steeredAt(): number {
    return this.turns.at(-1)?.time ?? 0;
  }

  get held(): boolean {
    return this.turns.at(-1)?.held ?? false;
  }

  /** Prints one trade so many ticks from the last, right after `now`; the market goes on from there, or stays. */
  steer(now: number, ticks: number, held: boolean): void {
    const time = Math.max(now, this.steeredAt) + 1;
    const gap = this.last(plain, time - 1).price - super.last(plain, time).price;
    this.turns.push({ time, shift: Math.round(gap / tick) + ticks, held });
  }

  /** Forgets every move, also those of the past. */
  straighten(): void {
    this.turns = [];
  }

  private printOf(instrument: Instrument, turn: Turn): TapeTrade {
    const { price } = super.last(shifted(instrument, turn), turn.time);
    return { time: turn.time, price, volume: 1, bought: true };
  }

  override trades(instrument: Instrument, after: number, until: number): TapeTrade[] {
    const { turns } = this;
    const found = super.trades(instrument, after, Math.min(until, (turns[0]?.time ?? Infinity) - 1));
    for (const [at, turn] of turns.entries()) {
      const end = Math.min(until, (turns[at + 1]?.time ?? Infinity) - 1);
      if (end <= after || end < turn.time) continue;
      const print = this.printOf(instrument, turn);
      if (turn.time > after) found.push(print);
      for (const trade of super.trades(shifted(instrument, turn), Math.max(after, turn.time), end))
        found.push(turn.held ? { ...trade, price: print.price, bought: true } : trade);
    }
    return found;
  }

  override last(instrument: Instrument, time: number): TapeTrade {
    const turn = this.turns.findLast(turn => turn.time <= time);
    if (!turn) return super.last(instrument, time);
    const print = this.printOf(instrument, turn);
    const trade = super.last(shifted(instrument, turn), time);
    if (trade.time <= turn.time) return print;
    return turn.held ? { ...trade, price: print.price, bought: true } : trade;
  }

  override bars(
    instrument: Instrument,
    length: BarLength,
    from: number,
    until: number,
    limit: number,
  ): TapeBar[] {
    const first = this.turns[0]?.time ?? Infinity;
    const bars = super.bars(instrument, length, from, Math.min(until, first), limit);
    if (until <= first) return bars;
    for (const { time, price, volume } of this.trades(instrument, Math.max(first, from) - 1, until - 1)) {
      const { start } = this.bounds(length, time);
      const bar = bars.at(-1);
      if (bar?.time === start)
        Object.assign(bar, {
          h: Math.max(bar.h, price),
          l: Math.min(bar.l, price),
          c: price,
          v: bar.v + volume,
        });
      else if (start >= from) bars.push({ time: start, o: price, h: price, l: price, c: price, v: volume });
    }
    return bars.slice(-limit);
  }
}

const shifted = (instrument: Instrument, { shift }: Turn) => ({
  ...instrument,
  offset: instrument.offset + shift,
});
