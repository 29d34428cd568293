import { writeAt } from '../../chart/layers/plot-texts';
import { type ChartInput, type ChartLayer, type Surface, slots } from '../../chart/types';
import { firstBarFrom } from '../../market-time/candles/bars';
import { barEndExclusive } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { guideMarks } from '../chart/focus-marks';
import type { VisualCue } from '../types';
import {
  chosenSignal,
  type JournalSignal,
  type ShownMark,
  signalCaption,
  signalColor,
  wrapWords,
} from './signal-marks';
import type { SignalMark } from './types';

/** Marks of features that propose trades by themselves. */
export interface SignalMarks {
  add(name: string, read: () => readonly SignalMark[]): void;
  read(): readonly SignalMark[];
}

/** The marks of a chart; nothing has any at first. */
export function createSignalMarks(): SignalMarks {
  const readers: (() => readonly SignalMark[])[] = [];
  return {
    add: (_name, read) => void readers.push(read),
    read: () => readers.flatMap(read => read()),
  };
}

/** What the chart's signals are made from. */
export interface SignalLayerNeeds {
  /** The focus of this chart pass, and the journal's own signal. */
  focus(): VisualCue | undefined;
  signal(): JournalSignal | undefined;
  marks: Pick<SignalMarks, 'read'>;
}

const captionFont = 'bold 10px system-ui';
const captionRow = 11;

/** The first time after a bar. */
function endOf({ unit, now }: ChartInput, bar: Bar): number {
  if (unit && unit.key !== 'tick') return barEndExclusive(unit, bar);
  return bar.endTime ?? now + 1;
}

/** The bar of a mark; nothing when the mark lies outside all bars. */
function placeOf(input: ChartInput, { time, audio }: ShownMark): number | undefined {
  const { bars } = input;
  const last = bars.length - 1;
  const place = audio ? last : firstBarFrom(bars, time! + 1) - 1;
  return place >= 0 && !(time! >= endOf(input, bars[place])) ? place : undefined;
}

/** The marks in the order in which they win a place: one for each side of a bar. */
function placedMarks(input: ChartInput, marks: readonly ShownMark[]): readonly [ShownMark, place: number][] {
  const taken = new Set<string>();
  return marks.flatMap((mark): [ShownMark, number][] => {
    const place = placeOf(input, mark);
    if (place === undefined || taken.has(`${mark.side}${place}`)) return [];
    taken.add(`${mark.side}${place}`);
    return [[mark, place]];
  });
}

function drawMark(surface: Surface, mark: ShownMark, place: number): void {
  const { context, bars, x, y, left, right, measure } = surface;
  const { side, entry, audio, proposal, setupOnly } = mark;
  const down = side === 'buy' ? 1 : -1;
  const { h, l } = bars[place];
  const isAtEntry = (audio || proposal) && !setupOnly && entry !== undefined;
  const tip = y(isAtEntry ? entry : down > 0 ? l : h);
  const centre = x(place);
  const color = signalColor(mark);
  context.beginPath();
  context.moveTo(centre, tip + 2 * down);
  context.lineTo(centre - 5, tip + 9 * down);
  context.lineTo(centre + 5, tip + 9 * down);
  context.closePath();
  context.fillStyle = color;
  context.fill();

  const widest = right - left - 8;
  const lines = wrapWords(signalCaption(mark), line => measure(line, captionFont) <= widest);
  const first = down > 0 ? tip + 20 : tip - 12 - captionRow * (lines.length - 1);
  lines.forEach((line, index) => {
    const width = measure(line, captionFont);
    const start = Math.max(left, Math.min(centre - width / 2, right - width));
    const baseline = first + captionRow * index;
    const place = { left: start, right: start + width, top: baseline - 9, bottom: baseline + 2 };
    writeAt(surface, line, place, color, captionFont);
  });
}

/** Stop and target of a signal that no focus has guides for. */
function signalGuides(cue: VisualCue | undefined, shown: ShownMark | undefined, signal?: JournalSignal) {
  if (!shown || shown.setupOnly || (shown.audio && cue?.decision)) return [];
  if (signal && 'audio' in signal) return guideMarks({ decision: signal }, {});
  const { side, stop, target } = shown;
  const name = `${side.toUpperCase()} · Stat`;
  const levels = [
    { tag: `TP ${name}`, price: target ?? Number.NaN },
    { tag: `SL ${name}`, price: stop ?? Number.NaN },
  ];
  return guideMarks({ protectionLevels: levels.filter(({ price }) => Number.isFinite(price)) }, {});
}

/** The buys and sells at their bars: the journal's one signal, then those of strategies and automations. */
export function signalLayer({ focus, signal: readSignal, marks }: SignalLayerNeeds): ChartLayer {
  return {
    id: 'signals',
    order: 60,
    plan(input, { blockedSides }) {
      const { bars, endTime, now } = input;
      if (!bars.length) return undefined;
      const isLive = endTime === undefined;
      const cue = isLive ? focus() : undefined;
      const signal = isLive ? readSignal() : undefined;
      const shown = isLive ? chosenSignal(cue, signal, blockedSides) : undefined;
      const known = marks.read().filter(({ time }) => time <= now);
      const isSetup = shown?.setupOnly;
      const placed = placedMarks(input, [
        ...(shown && !isSetup ? [shown] : []),
        ...known.toReversed(),
        ...(isSetup && shown.time! <= now ? [shown] : []),
      ]);
      return {
        marks: signalGuides(cue, shown, signal),
        pivotPadding: placed.length > 0,
        label: shown && `Signal ${signalCaption(shown)}.`,
        paint: placed.map(([mark, place]) => [slots.signals, surface => drawMark(surface, mark, place)]),
      };
    },
  };
}
