/*
 * Words a false breakout of a range, where the price left by one side and came back, as a chart
 * argument with text, picture and speech. One reading supplies them all, so screen and voice tell
 * the same move. The argument is built whatever the state of the return; its weight in the bias is
 * decided separately, by the averages and the close. The small helpers for spoken moves and the
 * structure factor are exported for other arguments about swings.
 */
import { visualCue } from '../analysis/visual-cues';
import { ratioFormat, swingBreakMove, swingPrice, swingSpokenPercent } from '../formats';
import { bounceBackLabel, type RangeReentry } from '../readings/range-reentries';
import type { ChartChoice, CueLine, JournalRow } from '../types';
import { spokenMove } from './spoken-forms';

/** An argument about a broken extreme. */
export interface SwingChoice extends ChartChoice {
  /** 1 when the upper side was broken, -1 the lower one. */
  side: 1 | -1;
  phase: 'reentry' | 'reentry-forming' | 'reversal' | 'watch' | 'holding' | 'unheld';
}

/** A move of swings in a spoken sentence, with all its decimals. */
export const spokenSwingMove = (points: number, base: number, signed = false): string =>
  spokenMove(points, base, signed, swingSpokenPercent, swingPrice);

/** The structure factor of a unit that votes with its structure. */
export function structureArgument({ key, biasVotes }: JournalRow): ChartChoice['argument'] {
  // A vote of 0 is finite and still names the factor; a missing or NaN vote gives no argument at
  // all.
  return Number.isFinite(biasVotes?.structure) ? { factors: ['structure'], frame: key } : undefined;
}

function averagesText({ alignment, side }: RangeReentry): string {
  switch (alignment) {
    case 'aligned':
      // Agreement depends on the broken side: after a failed upper break the averages stand above
      // the price, after a failed lower one below it.
      return `SMA et EMA 200 ${side > 0 ? 'au-dessus du prix' : 'sous le prix'}`;
    case 'opposed':
      return 'SMA et EMA 200 opposées au signal';
    case 'mixed':
      return 'SMA et EMA 200 partagées';
    default:
      return 'SMA et EMA 200 indisponibles';
  }
}

/**
 * A lag of 0 means that the price came back within the breakout candle itself; 1 takes the
 * singular and 3 gives "3 bougies".
 */
const speedText = (lag: number) =>
  lag ? `en ${lag} bougie${lag === 1 ? '' : 's'} après la cassure` : 'dans la bougie de cassure';

function reentryLines({ top, bottom, extreme, sma, ema }: RangeReentry): CueLine[] {
  const lines: CueLine[] = [
    { price: top, label: 'Haut du range initial', color: '#b7cbe0' },
    { price: bottom, label: 'Bas du range initial', color: '#b7cbe0' },
    { price: extreme, label: 'Extrême de la cassure', color: '#ffd776' },
  ];
  if (sma !== undefined) lines.push({ price: sma, label: 'SMA 200 Close', color: '#ff9eab' });
  if (ema !== undefined) lines.push({ price: ema, label: 'EMA 200 Close', color: '#e58ac7' });
  // Drops lines whose price is NaN or infinite, which the undefined checks above let through.
  return lines.filter(({ price }) => Number.isFinite(price));
}

/** A false breakout as an argument. It counts once the return has closed and both long averages agree. */
export function rangeReentryChoice(row: JournalRow, reading: RangeReentry): SwingChoice {
  const { side, direction, level, extreme, extension, depth, reaction } = reading;
  const { meanRange, lag, alignment, provisional, first, extremeBar, bar } = reading;
  const title = bounceBackLabel(direction);
  const breakout = `Fausse cassure ${side > 0 ? 'haute' : 'basse'}`;
  const confirmation = provisional ? 'Réintégration en cours' : 'Réintégration clôturée';
  const averages = averagesText(reading);
  const speed = speedText(lag);
  // The moves are signed here: an extension of 5 below the range is passed as -5. Each has its own
  // base, the broken level for the breakout and the extreme for the return. The speech passes the
  // same amounts unsigned.
  const text = [
    title,
    `${breakout} ${swingBreakMove(side * extension, level)}`,
    `Retour ${swingBreakMove(direction * reaction, extreme)} ${speed}`,
    confirmation,
    averages,
  ].join(' · ');
  // A return of 6 against a mean range of 4 gives 1.5×. The tiny floor keeps a mean range of 0
  // from dividing by zero.
  const detail = [
    `Réintégration de ${swingBreakMove(direction * depth, level)} depuis la borne`,
    `Retour de ${ratioFormat(reaction / Math.max(meanRange, 1e-8))}× l’amplitude moyenne`,
    `${provisional ? 'Dernier prix' : 'Clôture'} ${swingPrice(bar.c)}`,
  ].join(' · ');
  // Gates both the direction and the structure factor. Otherwise the choice is still returned, but
  // with direction 0 and no argument, so it informs without taking a side.
  const contributes = alignment === 'aligned' && !provisional;
  // The signature holds the alignment and the provisional flag, so it changes when the return
  // closes or the averages shift, even on the same candle. When the extreme and the return share
  // one candle, that candle is listed once.
  return {
    key: side > 0 ? 'swing-reentry-high' : 'swing-reentry-low',
    text,
    visual: visualCue(row, text, {
      candles: extremeBar.time === bar.time ? [extremeBar] : [extremeBar, bar],
      fitLevels: true,
      summary: [text, detail],
      lines: reentryLines(reading),
    }),
    direction: contributes ? direction : 0,
    speech: `${title}. ${breakout} de ${spokenSwingMove(extension, level)}. Retour de ${spokenSwingMove(reaction, extreme)} ${speed}. ${confirmation}. ${averages}.`,
    audioSection: 'swingBreaks',
    side,
    phase: provisional ? 'reentry-forming' : 'reentry',
    time: bar.time,
    signature: [row.key, side, first.time, bar.time, alignment, provisional].join(':'),
    argument: contributes ? structureArgument(row) : undefined,
  };
}
