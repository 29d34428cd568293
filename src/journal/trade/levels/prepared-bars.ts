import { firstBarFrom, isFirstOfContract, isWholeBar, soundPrices } from '../../../market-time/candles/bars';
import { trueRange } from '../../../market-time/indicators/oscillators';
import { calendarDay, globexBounds } from '../../../market-time/time/clock';
import type { Bar, Span } from '../../../market-time/types';
import { barSuccession, nextBarStart } from '../../bar-succession';

/** A futures trading day, and when the next one opens and closes. */
interface TradingDay extends Span {
  nextStart: number;
  nextClose: number;
}

/** A closed bar with what was known when it closed. */
export interface PreparedBar extends Pick<Bar, 'time' | 'o' | 'h' | 'l' | 'c'> {
  end: number;
  contract?: string;
  /** Bars of one segment follow each other without a pause and in one contract. */
  segment: number;
  /** Daily bars only. */
  day?: TradingDay;
  /** Wilder's ATR 14, from the 15th bar of an unbroken run on. */
  atr?: number;
}

/** How bars are to be read. */
export interface BarReading {
  /** Length of a bar in ms. */
  frameMs: number;
  asOf: number;
  /** Most bars that are read. */
  maxBars: number;
  /** The bars are whole futures trading days. */
  globexDaily?: boolean;
  /** The rests of the futures market don't interrupt the ATR. */
  globexIntraday?: boolean;
}

const atrPeriod = 14;

const tradingDays = new WeakMap<Bar, TradingDay>();

function tradingDay(bar: Bar): TradingDay {
  let day = tradingDays.get(bar);
  if (!day) {
    const { start, end } = globexBounds(bar.time);
    const nextStart = nextBarStart(end, calendarDay);
    tradingDays.set(bar, (day = { start, end, nextStart, nextClose: globexBounds(nextStart).end }));
  }
  return day;
}

/** The average true range of a run of bars, one after the other. */
function createAtr(): (range: number) => number | undefined {
  let count = 0;
  let sum = 0;
  let atr: number | undefined;
  return range => {
    if (atr !== undefined) atr += (range - atr) / atrPeriod;
    else {
      sum += range;
      if (++count === atrPeriod) atr = sum / atrPeriod;
    }
    return atr;
  };
}

/**
 * The sound closed bars known at a time, each with the ATR of its run. A gap, a bar that can't be trusted or another
 * contract begins a new run. Bars that start at that time or later are never read. Nothing when a time is unusable.
 */
export function prepareBars(bars: readonly Bar[], reading: BarReading): PreparedBar[] | undefined {
  const { frameMs, asOf, maxBars, globexDaily, globexIntraday } = reading;
  let isTimed = true;
  const started = firstBarFrom(
    {
      length: bars.length,
      at(index) {
        isTimed &&= Number.isFinite(bars[index].time);
        return bars[index];
      },
    },
    asOf,
  );
  if (!isTimed) return undefined;

  const prepared: PreparedBar[] = [];
  let previous: PreparedBar | undefined;
  let latest = -Infinity;
  let segment = 0;
  let nextAtr = createAtr();
  const restart = () => {
    previous = undefined;
    nextAtr = createAtr();
    segment++;
  };

  for (let index = Math.max(0, started - maxBars); index < started; index++) {
    const bar = bars[index];
    const { time, o, h, l, c } = bar;
    const day = globexDaily && Number.isFinite(time) ? tradingDay(bar) : undefined;
    const end = bar.endTime ?? day?.end ?? time + frameMs;
    const isFramed = day ? time === day.start && end === day.end : end - time === frameMs;
    const isKnown = end <= asOf && time > latest && !(bar.lastTime! > asOf);
    if (time > latest) latest = time;
    if (!isFramed || !isKnown || !isWholeBar(bar) || !soundPrices(bar)) {
      restart();
      continue;
    }

    const contract = bar.contractCode ?? bar.contractId ?? bar.localSymbol;
    if (isFirstOfContract(bar) || (previous?.contract && contract && contract !== previous.contract))
      restart();
    const succession = previous && barSuccession(previous.end, time);
    if (previous && succession !== (day ? 'rested' : 'joined')) {
      // A missing day doesn't end the ATR of the days.
      if (day || (globexIntraday && succession)) segment++;
      else restart();
    }
    const atr = previous && nextAtr(trueRange(bar, previous.c));
    previous = { time, o, h, l, c, end, contract, segment, day, atr: atr! > 0 ? atr : undefined };
    prepared.push(previous);
  }
  return prepared;
}
