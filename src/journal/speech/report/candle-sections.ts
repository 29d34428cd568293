/*
 * Turns the judged candle of a row into up to four spoken parts with their pictures. The candle
 * must first pass `wholeCandle`, which also settles whether it is still forming and at which price
 * it stands; the texts rest on that result. The figure alone needs older candles, which are taken
 * from the closed history and filtered before the detector sees them. A candle that doesn't pass
 * yields no parts at all.
 */
import {
  type CandlestickPattern,
  candlestickCaption,
  detectCandlestickPatterns,
} from '../../../chart/detectors/candlestick-patterns';
import { hasAllTrades, isWholeBar } from '../../../market-time/candles/bars';
import type { Bar } from '../../../market-time/types';
import { whole } from '../../../shell/formats';
import { candleCue, visualCue } from '../../analysis/visual-cues';
import { realtimeUnit } from '../../analysis/voice-cues';
import { spokenMove } from '../../arguments/spoken-forms';
import { ratioFormat } from '../../formats';
import type { JournalRow } from '../../types';
import { candleFrameWindow } from '../../unit-window';
import { spokenQuantity } from './subject';
import type { ReportMoment, SectionPart } from './technical-report';

/** Closed candles before the judged one in which its figure is looked for. */
const figureCandles = 12;

/** A candle that holds all its trading up to now. */
interface WholeCandle {
  bar: Bar;
  /**
   * Changes the wording of the texts and keeps a figure from counting as confirmed.
   */
  forming: boolean;
  /** The price at which it stands. */
  close: number;
}

function wholeCandle({ bar, partial, candle, averageSource, reference }: JournalRow, now: number) {
  if (!bar || partial || !hasAllTrades(bar) || bar.time > now) return undefined;
  const { o, h, l, c } = bar;
  // One sum tests four prices: a single missing, NaN or infinite value makes the whole sum
  // non-finite.
  if (!Number.isFinite(o + h + l + c) || h < l) return undefined;
  // Being marked as forming isn't enough; the bar must also be the very object that the source
  // holds as its current one.
  const forming = candle?.forming === true && bar === averageSource?.current;
  // The reference price counts only inside the candle's range. With a low of 100 and a high of
  // 110, a reference of 105 becomes the close, while 112 or a missing one leaves `c`.
  const close = forming && reference! >= l && reference! <= h ? reference! : c;
  const found: WholeCandle = { bar, forming, close };
  return found;
}

/** The longest candlestick figure that ends on a candle. */
function figureOn(
  { key, averageSource }: JournalRow,
  { bar, forming, close }: WholeCandle,
  { now, tickSize }: ReportMoment,
): CandlestickPattern | undefined {
  const history = averageSource?.closed ?? [];
  const { endFor } = candleFrameWindow(key, history);
  // Keeps only candles that began before the judged one, are whole and had ended by now.
  const isUsable = (each: Bar) => each.time < bar.time && isWholeBar(each) && endFor(each) <= now;
  // Takes 13 candles, filters them and keeps 12. When the judged candle is itself the last closed
  // one, the filter removes it, and the spare candle still leaves a full 12.
  const before = history
    .slice(-figureCandles - 1)
    .filter(isUsable)
    .slice(-figureCandles);
  // The judged candle goes last with its settled close, so the figure agrees with the price used
  // in the other texts; the sort then puts the longest figure first.
  const [figure] = detectCandlestickPatterns([...before, { ...bar, c: close }], {
    tickSize,
    lookback: 1,
  }).sort((a, b) => b.length - a.length);
  // A figure on a forming candle can still vanish, so it carries no time of confirmation.
  return figure && forming ? { ...figure, confirmedAt: undefined } : figure;
}

function figureSection(row: JournalRow, candle: WholeCandle, moment: ReportMoment): SectionPart | undefined {
  const candlestick = figureOn(row, candle, moment);
  if (!candlestick) return undefined;
  // The separators of the caption become full stops, so that `A · B` is read as `A. B.`.
  const told = candle.forming
    ? `en formation. ${candlestick.name}. À confirmer en clôture.`
    : `sur la dernière bougie clôturée. ${candlestickCaption(candlestick).replaceAll(' · ', '. ')}.`;
  return {
    text: `Chandelier japonais ${told}`,
    visual: visualCue(row, `Chandelier japonais · ${candlestick.name}`, { candlestick }),
  };
}

/** What the report says of a candle: how far it went, how wide it is, its figure and its volume. */
export function candleSections(
  row: JournalRow,
  moment: ReportMoment,
): Partial<Record<'candles' | 'volatility' | 'candlestick' | 'volume', SectionPart>> {
  const candle = wholeCandle(row, moment.now);
  if (!candle) return {};
  const { bar, forming, close } = candle;
  const { rangeRatio, volumeRatio } = row;
  const subject = forming ? 'Bougie en cours' : 'Dernière bougie clôturée';
  // A ratio that isn't a finite number adds nothing, and the text ends after the measure itself.
  const usual = (name: string, ratio: number | undefined) =>
    Number.isFinite(ratio)
      ? ` Ratio de ${name} ${ratioFormat(ratio)} fois la moyenne des cinquante bougies précédentes.`
      : '';
  // A volume of 0 counts as known. A missing one fails the comparison and gives way to the row's
  // volume, which is tested in the same way below.
  const volume = bar.v! >= 0 ? bar.v : row.volume;
  // With an open of 200, a high of 203, a low of 199 and a close of 202, the change is 2 and the
  // span 4, both given beside the open of 200.
  return {
    candles: {
      text: `${subject} sur ${realtimeUnit(row)}. Variation ${spokenMove(close - bar.o, bar.o, true)}.`,
      visual: candleCue(row, subject),
    },
    volatility: {
      text: `Volatilité haut-bas de la bougie. ${spokenMove(bar.h - bar.l, bar.o)}.${usual('volatilité', rangeRatio)}`,
      visual: candleCue(row, 'Volatilité de la bougie'),
    },
    candlestick: figureSection(row, candle, moment),
    volume:
      volume! >= 0
        ? {
            text: `Volume de la bougie. ${spokenQuantity(moment, volume!, whole)}.${usual('volume', volumeRatio)}`,
            visual: candleCue(row, 'Volume de la bougie'),
          }
        : undefined,
  };
}
