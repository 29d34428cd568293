import { chartChoice, visualCue } from '../analysis/visual-cues';
import { journalPercent, signed } from '../formats';
import type { CandleSequence } from '../readings/candle-sequence';
import type { DailyFibonacciReaction } from '../readings/daily-fibonacci';
import type { FibonacciState } from '../readings/fibonacci-retracement';
import type { CandlePressure, ChartChoice, CueLine, JournalRow } from '../types';
import { spokenFrame } from '../units';
import type { SpokenCue } from './spoken-forms';

const sequenceColor = '#ffc778';
const dailyColor = '#d2bbff';

/** The wick that no close has passed, and the extreme that the run has to pass next. */
function sequenceLines({ rejection, structure, direction }: CandleSequence): CueLine[] {
  const wick = rejection?.side === 'upper' ? 'haute' : 'basse';
  const isUp = direction === 1;
  return [
    { price: rejection?.level, label: `Mèche ${wick} non franchie en clôture` },
    {
      price: isUp ? structure?.referenceHigh : structure?.referenceLow,
      label: `${isUp ? 'Sommet' : 'Creux'} court terme à franchir en clôture`,
    },
  ].flatMap(({ price, label }) =>
    price !== undefined && Number.isFinite(price) ? [{ price, label, color: sequenceColor }] : [],
  );
}

/** How the forming candle changes the vote of the closed ones. */
function pressureText({ closed, live, share, currentOnly, combined }: CandlePressure): string {
  const forming = currentOnly ? 'Bougie en cours' : '2 clôturées + 1 en cours';
  return `Facteur Bougies · 3 clôturées ${signed(closed)} (${journalPercent(1 - share)}) · ${forming} ${signed(live)} (${journalPercent(share)}) · Score combiné ${signed(combined)}`;
}

/** How well the last candles of a unit follow through, with the prices that they still have to pass. */
export function candleSequenceCueForVoice(row: JournalRow): SpokenCue | undefined {
  const { key, label: unit, candleSequence: sequence, candlePressure } = row;
  if (!sequence?.available) return undefined;
  const { text, speech, label, bars, count, asOf, direction, score, confirmsBreakout } = sequence;
  return {
    signature: [key, asOf, direction, score, confirmsBreakout].join(':'),
    text: `Sur ${spokenFrame(unit)}. ${speech}`,
    visual: visualCue(row, label, {
      candles: bars.slice(-Math.max(2, count)),
      lines: sequenceLines(sequence),
      summary: candlePressure ? [text, pressureText(candlePressure)] : [text],
    }),
  };
}

function stateColor(state: FibonacciState): string {
  if (state === 'accepted' || state === 'retest-held') return '#8de0bd';
  return /failed|rejection/.test(state) ? '#ffa2ad' : '#d2bbff';
}

const stateNotes: Partial<Record<FibonacciState, string>> = {
  accepted: ' · maintenu',
  pending: ' · à confirmer',
};

/** How the market treats the retracements of a unit's last swing. */
export function fibonacciCueForVoice(row: JournalRow): SpokenCue | undefined {
  const { label: unit, fibonacciContext: context } = row;
  if (!context?.available) return undefined;
  const { label = '', reasons = [], levels = [], signature = '' } = context;
  const text = `Sur ${spokenFrame(unit)}. ${label}. ${reasons.join(' ')}`;
  return {
    signature,
    text,
    visual: visualCue(row, `Fibonacci · swing confirmé · ${unit}`, {
      summary: [text],
      lines: levels.map(({ price, label, state }) => ({
        price,
        label: `${label}${stateNotes[state] ?? ''}`,
        color: stateColor(state),
      })),
    }),
  };
}

/** An argument that names its unit, because it stands among those of other units. */
export interface UnitChoice extends ChartChoice {
  frame: string;
  unit: string;
}

/** What the market does at the 61.8 % retracement of the day: a defended support argues for a rise. */
export function dailyFibonacciChoice(reaction: DailyFibonacciReaction | undefined): UnitChoice | undefined {
  if (!reaction) return undefined;
  const { side, status, label, reason, level } = reaction;
  const direction = status === 'held' ? -side : status === 'broken' ? side : 0;
  const daily = { key: '1d', label: 'Daily' };
  const visual = visualCue(daily, label, {
    summary: [reason],
    lines: [{ price: level, label: 'Fib D 61,8 %', color: dailyColor }],
  });
  return {
    ...chartChoice('daily-fibonacci-reaction', label, visual, direction),
    frame: daily.key,
    unit: daily.label,
    audioSection: 'fibonacci',
    speech: reason,
  };
}
