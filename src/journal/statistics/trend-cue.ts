/*
 * Puts the candles and the trend of a unit into French sentences, with pictures of the candles.
 * `trendCue` speaks of the last closed candle and of the regime that the study found,
 * `formingCandleForVoice` of the candle still open. Both build the candle through `spokenBar`, and
 * give nothing for one without four finite prices. Their signatures hold what counts as news, so
 * that a repeated statement can be told from a new one.
 */
import type { Bar } from '../../market-time/types';
import { whole } from '../../shell/formats';
import { visualCue } from '../analysis/visual-cues';
import { type SpokenCue, spokenCandle, spokenDuration, spokenMove } from '../arguments/spoken-forms';
import { barVolatilityLabel } from '../arguments/volatility-label';
import { journalPercentNumber } from '../formats';
import { candleAgainstTrend } from '../readings/candle-trend';
import type { JournalRow, JournalSource, VisualCue } from '../types';
import { candleFrameWindow } from '../unit-window';
import { spokenFrame } from '../units';
import { minimumContinuationCases } from './continuation/continuation';
import type { BiasStudy, ContinuationResults, TrendCue } from './types';

interface SpokenBar {
  side: number;
  text: string;
  visual: VisualCue;
}

/**
 * One sum checks all four: a single NaN or infinite price makes it non-finite.
 */
const isWhole = ({ o, h, l, c }: Bar) => Number.isFinite(o + h + l + c);

/** A candle in words, with its picture on the unit. */
function spokenBar(
  unit: Pick<JournalRow, 'key' | 'label'>,
  prior: readonly Bar[],
  bar: Bar,
  { close, trend, forming }: { close: number; trend: number | undefined; forming: boolean },
): SpokenBar | undefined {
  const candle = candleAgainstTrend(prior, bar, close, trend, forming);
  if (!candle) return undefined;
  const { side } = candle;
  const title = forming ? 'Bougie en cours' : 'Dernière bougie clôturée';
  return {
    side,
    text: spokenCandle(candle, bar),
    visual: visualCue(unit, [title, barVolatilityLabel(bar)].filter(Boolean).join(' · '), {
      candle: bar,
      candleAlignment: side && side === trend ? (side > 0 ? 'bull' : 'bear') : undefined,
    }),
  };
}

/** How long the bias has lasted and how far the price went meanwhile. */
function trendSentences({ key, bars, regime }: BiasStudy): string | undefined {
  if (!regime) return undefined;
  const { direction, age, limited } = regime;
  const last = bars[bars.length - 1];
  // With 100 bars and an age of 3 this is place 97, the first of the three. An age of 0, or one
  // beyond the bars, finds none.
  const first = bars[bars.length - age];
  if (!direction || !first) return 'Tendance sans direction confirmée.';
  const elapsed = spokenDuration(candleFrameWindow(key, bars).endFor(last) - first.time);
  const side = direction > 0 ? 'haussier' : 'baissier';
  // A limited trend of 51 bars reads « au moins 51 bougies ».
  const count = `${limited ? 'au moins ' : ''}${age} bougie${age > 1 ? 's' : ''}`;
  // An empty duration takes its whole clause away.
  const since = `Biais technique ${side} depuis ${count}${elapsed && `, soit ${elapsed}`}.`;
  if (!Number.isFinite(first.o)) return since;
  // Counted from the open, not the first close: from 20 000 to 20 100 it is a move of 100 on a
  // base of 20 000.
  const move = spokenMove(last.c - first.o, first.o, true);
  return `${since} Variation depuis l’ouverture de sa première bougie, ${move}.`;
}

function continuationSentence({ pending }: BiasStudy, results: ContinuationResults | undefined) {
  const { total = 0, continued = 0 } = results ?? {};
  if (total >= minimumContinuationCases) {
    // 36 continuations in 60 cases give 60.
    const share = journalPercentNumber((100 * continued) / total);
    return `Continuation à la prochaine bougie, ${share} pour cent sur ${whole(total)} cas historiques comparables.`;
  }
  // While the study runs its cases may still come, so nothing is said rather than that the history
  // is insufficient.
  return pending ? undefined : 'Historique insuffisant pour estimer la continuation à la prochaine bougie.';
}

/** The last closed candle of a studied unit and its trend. A projection with paths tells the future better. */
export function trendCue(
  study: BiasStudy,
  row: Pick<JournalRow, 'label' | 'candle'>,
  results: ContinuationResults | undefined,
  hasForecast: boolean,
): TrendCue | undefined {
  const { key, bars, regime } = study;
  const last = bars[bars.length - 1];
  if (!last || !isWhole(last)) return undefined;
  const { label } = row;
  const direction = regime?.direction;
  // `??` keeps a trend of 0 from the row; only a missing one is replaced by the study's.
  const trend = row.candle?.trend ?? direction;
  const candle = spokenBar({ key, label }, bars.slice(0, -1), last, { close: last.c, trend, forming: false });
  const trendText = trendSentences(study);
  // Absent counts join as empty texts, so the signature changes once the results arrive.
  return {
    signature: [last.time, direction, regime?.age, results?.total, results?.continued].join(':'),
    frame: key,
    unit: spokenFrame(label),
    direction,
    trendText,
    futureText: direction && !hasForecast ? continuationSentence(study, results) : undefined,
    pieces: [...(candle ? [candle] : []), ...(direction && trendText ? [{ text: trendText }] : [])],
  };
}

/** The forming candle of a unit at a price; nothing when the last closed one is the newest. */
export function formingCandleForVoice(
  row: JournalRow,
  { current }: Pick<JournalSource, 'current'>,
  history: readonly Bar[],
  price: number | undefined,
): SpokenCue | undefined {
  if (!current || current.time === history[history.length - 1]?.time || !isWhole(current)) return undefined;
  // The latest price stands in for the close of the open candle; without a finite one the bar's
  // own close serves.
  const close = Number.isFinite(price) ? price! : current.c;
  const trend = row.candle?.trend ?? row.direction;
  const candle = spokenBar(row, history, current, { close, trend, forming: true });
  // The price isn't in the signature: the text may change with each tick, but only another bar,
  // side or trend makes it news.
  return (
    candle && {
      signature: [current.time, candle.side, trend].join(':'),
      text: candle.text,
      visual: { ...candle.visual, fitLevels: true },
    }
  );
}
