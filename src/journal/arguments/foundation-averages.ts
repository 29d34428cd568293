import { isWholeBar } from '../../market-time/candles/bars';
import { runningEma } from '../../market-time/indicators/averages';
import { mean } from '../../market-time/indicators/means';
import type { Bar } from '../../market-time/types';
import { visualCue } from '../analysis/visual-cues';
import { closedBiasHistory } from '../candles/closed-history';
import { spokenPrice } from '../formats';
import { isKnownBy } from '../readings/observed-bar';
import type { CueLine, JournalSource, VisualCue } from '../types';
import { candleFrameWindow } from '../unit-window';
import { frameName, spokenFrame } from '../units';

const length = 200;
const families = ['SMA', 'EMA'] as const;
const fields = [
  ['High', 'h'],
  ['Close', 'c'],
  ['Low', 'l'],
] as const;
const colors = { SMA: '#ffd776', EMA: '#c7adff' } as const;

/** An average of 200 highs, closes or lows; the chart draws it as a line. */
export interface FoundationLevel extends CueLine {
  family: (typeof families)[number];
  name: (typeof fields)[number][0];
  label: string;
}

/** Where a price stands against the averages of 200 bars: the background trend of a unit. */
export interface FoundationCue {
  direction: number;
  /** The sentence that is shown, and the one that is said. */
  context: string;
  text: string;
  /** The levels in spoken sentences. */
  details: string;
  unit: string;
  levels: readonly FoundationLevel[];
  signature: string;
  visual: VisualCue;
}

/** The averages of 200 bars of the unit in which a trade is made. */
export interface TradeAverages {
  unit: string;
  price: number;
  sma: number;
  ema: number;
  /** Absent where the highs or the lows of the history are unusable. */
  levels?: readonly FoundationLevel[];
}

type Field = 'h' | 'c' | 'l';

const simpleAverage = (history: readonly Bar[], field: Field) =>
  mean(history.slice(-length).map(bar => bar[field]));

function exponentialAverage(history: readonly Bar[], field: Field): number {
  const next = runningEma(length);
  let value: number | undefined;
  for (const bar of history) value = next(bar[field]);
  return value ?? Number.NaN;
}

interface KnownLevels {
  last: Bar;
  count: number;
  levels?: readonly FoundationLevel[];
}

/** The levels of each history until another bar closes. */
const known = new WeakMap<readonly Bar[], KnownLevels>();

function foundationLevels(history: readonly Bar[]): readonly FoundationLevel[] | undefined {
  const last = history[history.length - 1];
  const before = known.get(history);
  if (before?.last === last && before.count === history.length) return before.levels;
  const levels = families.flatMap(family =>
    fields.map(([name, field]): FoundationLevel => {
      const average = family === 'SMA' ? simpleAverage : exponentialAverage;
      const price = average(history, field);
      return { family, name, label: `${family} ${length} ${name}`, price, color: colors[family] };
    }),
  );
  const isUsable = levels.every(({ price }) => Number.isFinite(price));
  known.set(history, { last, count: history.length, levels: isUsable ? levels : undefined });
  return isUsable ? levels : undefined;
}

/** The background trend in the words that are shown and in those that are said. */
function trendWords(
  price: number,
  levels: readonly FoundationLevel[],
): Pick<FoundationCue, 'direction' | 'context'> & { summary: string } {
  const ofName = (name: string) => levels.filter(level => level.name === name);
  const isAbove = (name: string) => ofName(name).every(level => price > level.price);
  const isBelow = (name: string) => ofName(name).every(level => price < level.price);
  if (isAbove('High'))
    return {
      direction: 1,
      context: 'Tendance de fond haussière, le prix dépasse les deux niveaux High.',
      summary: 'tendance de fond haussière',
    };
  if (isBelow('Low'))
    return {
      direction: -1,
      context: 'Tendance de fond baissière, le prix est sous les deux niveaux Low.',
      summary: 'tendance de fond baissière',
    };
  let context = 'Le prix est entre les deux niveaux Close. Le biais de fond est partagé.';
  if (isAbove('Close'))
    context =
      'Le prix est au-dessus des deux niveaux Close. Le dépassement des deux niveaux High reste à confirmer.';
  else if (isBelow('Close'))
    context =
      'Le prix est sous les deux niveaux Close. Le passage sous les deux niveaux Low reste à confirmer.';
  return { direction: 0, context, summary: 'prix dans le canal des 200, tendance de fond partagée' };
}

/** The background trend of a unit at a price, from its closed bars; nothing before there are 200 of them. */
export function foundationAverageCue(
  key: string,
  history: readonly Bar[],
  price: number | undefined,
): FoundationCue | undefined {
  if (history.length < length || !Number.isFinite(price)) return undefined;
  const levels = foundationLevels(history);
  if (!levels) return undefined;
  const { direction, context, summary } = trendWords(price!, levels);
  const unit = frameName(key);
  const details = families.map(family => {
    const prices = levels.filter(level => level.family === family);
    return `${family} ${length}, ${prices.map(({ name, price }) => `${name} ${spokenPrice(price)}`).join(', ')}.`;
  });
  return {
    direction,
    context,
    text: `SMA et EMA deux cents sur ${spokenFrame(unit)} : ${summary}.`,
    details: details.join(' '),
    unit,
    levels,
    signature: [key, context, ...levels.map(level => level.price)].join(':'),
    visual: visualCue({ key, label: unit }, 'Tendance de fond · SMA et EMA 200 High, Close et Low', {
      lines: levels,
      fitLevels: true,
    }),
  };
}

/** The averages of 200 closed bars of a trade's unit, as they were known at `now`. */
export function tradeAverages200(
  key: string | undefined,
  source: JournalSource | undefined,
  price: number | undefined,
  now: number,
): TradeAverages | undefined {
  if (!key || !source || !Number.isFinite(now) || !(price! > 0 && price! < Infinity)) return undefined;
  const { endFor } = candleFrameWindow(key, source);
  const isKnown = (bar: Bar) =>
    bar !== source.current &&
    isWholeBar(bar) &&
    bar.time < now &&
    endFor(bar) <= now &&
    isKnownBy(bar, now) &&
    bar.c > 0;
  const closed = closedBiasHistory(source);
  // The same list while nothing is left out: its averages are known already.
  const history = closed.every(isKnown) ? closed : closed.filter(isKnown);
  if (history.length < length) return undefined;

  const levels = foundationAverageCue(key, history, price)?.levels;
  const levelOf = (family: string) =>
    levels?.find(level => level.family === family && level.name === 'Close')?.price;
  return {
    unit: frameName(key),
    price: price!,
    sma: levelOf('SMA') ?? simpleAverage(history, 'c'),
    ema: levelOf('EMA') ?? exponentialAverage(history, 'c'),
    levels,
  };
}
