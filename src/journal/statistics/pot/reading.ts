/*
 * Turns a question about the price into the finished texts of the POT panel. `readPot` first rules
 * out what can't be answered, then narrows the cases to the present time of day and asks for the
 * touches of the ladder and the trader's levels in one list. The row builders find their part of
 * the answer again by position in that list, so its order, ladder first, must stay the same in all
 * of them. Below the minimum number of cases there is a status but no table.
 */
import { decimal, missing, number, whole } from '../../../shell/formats';
import { frameDuration } from '../../unit-window';
import { minimumPotCases } from '../comparable-windows';
import { formatElapsed } from '../elapsed';
import { oddsOfTouching } from '../touch-odds';
import type { BiasStudy, LevelTouches, TouchOdds } from '../types';
import type { PotHorizon } from './horizons';
import { ladderSteps, type PotLevel, roleOf } from './ladder';
import { potSessionCases, type SessionCohort } from './session-cases';

/** Shares of the POT panel. */
export const potPercent = decimal({ style: 'percent', maximumFractionDigits: 1 });
const plain = decimal({ maximumFractionDigits: 1 });
/**
 * Needs a total above zero, or the share would be NaN; callers compare their total with
 * `minimumPotCases` first. 26 of 104 reads as 25 % followed by (26/104).
 */
const share = (count: number, total: number) => `${potPercent(count / total)} (${count}/${total})`;

/** What the panel asks of the past. */
export interface PotQuestion {
  study: BiasStudy;
  /** Name of the unit. */
  label: string;
  /**
   * Without a price no odds are computed, and the status says what is required.
   */
  price: number | undefined;
  /**
   * Changes just the word beside the reference price, not the odds.
   */
  frozen: boolean;
  /** Side of the position: 1 or -1. */
  side: number;
  horizon: PotHorizon;
  /**
   * From high to low, with `ladderSteps` levels above the price, because the reference row is
   * inserted at that place.
   */
  ladder: readonly number[];
  /**
   * The order matters: `first.levels` and `chances` follow it. The comparison of which came first
   * is shown for exactly two levels.
   */
  levels: readonly PotLevel[];
  /** The time of day whose cases are preferred. */
  time: number;
}

/** A row of one of the tables. */
export interface PotRow {
  /**
   * Absent on the reference row, which `paintRows` then marks as such.
   */
  role?: 'TP' | 'SL';
  /**
   * Six cells in the ladder table and eight in that of the trader's levels.
   */
  cells: readonly string[];
}

/** The answer: a status, and with enough cases the tables. */
export interface PotReading {
  status: string;
  ladder?: readonly PotRow[];
  levels?: readonly PotRow[];
  /** Which of two levels was touched first. */
  bracket?: string;
  /** How often each of the trader's levels was touched. */
  chances?: readonly number[];
}

/**
 * Gives five cells: the share of cases with a touch, then the shortest, longest, mean and median
 * delay. Delays are durations if `elapsed` is set, else numbers of bars; one that is undefined
 * becomes a dash.
 */
function touchCells({ hits, min, max, mean, median }: LevelTouches, { total, elapsed }: TouchOdds): string[] {
  const delay = (value: number | undefined) =>
    value === undefined ? missing : elapsed ? formatElapsed(value) : plain(value);
  return [share(hits, total), ...[min, max, mean, median].map(delay)];
}

function ladderRows({ ladder, price, side, frozen }: PotQuestion, odds: TouchOdds): PotRow[] {
  const rows = ladder.map((level, index): PotRow => {
    const role = roleOf(level, price, side);
    return {
      role,
      cells: [[number(level), role].filter(Boolean).join(' · '), ...touchCells(odds.levels[index], odds)],
    };
  });
  const state = frozen ? 'Prix figé' : 'Dernier';
  // The five dashes match the five cells of `touchCells`; a change there must be made here too.
  const reference = { cells: [`${number(price)} · ${state}`, ...Array(5).fill(missing)] };
  return rows.toSpliced(ladderSteps, 0, reference);
}

function levelRows({ ladder, levels, price, side }: PotQuestion, odds: TouchOdds): PotRow[] {
  const { total, maintained, first } = odds;
  return levels.map((level, place): PotRow => {
    // The trader's levels come after the ladder in the odds: with ten steps, the second level is
    // at index 11.
    const touches = odds.levels[ladder.length + place];
    const role = roleOf(level.price, price, side);
    return {
      role,
      cells: [
        `Niveau ${level.index + 1} · ${number(level.price)} · ${role}`,
        ...touchCells(touches, odds),
        levels.length === 2 ? share(first.levels[place], total) : missing,
        maintained >= minimumPotCases
          ? share(touches.maintainedHits, maintained)
          : `${missing} (${maintained}/${minimumPotCases} cas)`,
      ],
    };
  });
}

/**
 * `tp` is the place, 0 or 1, of the target among the two levels, and the other place is the stop.
 * It is undefined when they don't form such a pair; then the two shares of order are left out.
 */
function bracketText({ total, tp, first }: TouchOdds): string {
  const order =
    tp === undefined
      ? []
      : [
          `TP avant SL ${share(first.levels[tp], total)}`,
          `SL avant TP ${share(first.levels[tp ? 0 : 1], total)}`,
        ];
  return `${[
    ...order,
    `Ordre indéterminé dans la même bougie ${share(first.ambiguous, total)}`,
    `Aucun niveau touché ${share(first.neither, total)}`,
  ].join(' · ')}.`;
}

function cohortText(cohort: SessionCohort | undefined): string {
  if (!cohort) return '';
  const { label, indices, count } = cohort;
  // Indices mean that the cases were narrowed to this time of day. Otherwise the text gives the
  // count that fell short and says that all sessions were used.
  if (indices) return ` · Cas comparables : ${label}`;
  return ` · ${label} (${count}/${minimumPotCases}) · calcul toutes sessions`;
}

const biasWord = (direction: number) => (direction > 0 ? 'haussier' : direction < 0 ? 'baissier' : 'neutre');

/** How often and how soon the price touched the ladder and the trader's levels in situations like the present one. */
export function readPot(question: PotQuestion): PotReading {
  const { study, label, price, side, horizon, ladder, levels, time } = question;
  const { deadline } = horizon;
  if (study.pending) return { status: 'Calcul des cas comparables…' };
  // A deadline shorter than one bar can't be measured: 15 minutes on bars of an hour stops here,
  // while 60 minutes passes. A unit of unknown length counts as 0 and is let through.
  if (deadline.ms !== undefined && deadline.ms < (frameDuration(study.key) ?? 0))
    return { status: 'Pour ce délai maximal, sélectionne une unité d’analyse plus courte.' };
  const cohort = potSessionCases(study, deadline, time);
  // Ladder first, then the trader's levels; `levelRows` and `chances` rely on this offset.
  const prices = [...ladder, ...levels.map(level => level.price)];
  // `accepts` stays undefined when the cohort has no indices, so that too few cases of this time
  // of day widen the basis to all sessions instead of leaving nothing.
  const odds =
    ladder.length && price !== undefined
      ? oddsOfTouching(study, price, prices, deadline, {
          side,
          compared: levels.length,
          accepts: cohort?.indices && (index => cohort.indices.has(index)),
        })
      : undefined;
  if (!odds) return { status: 'Historique des prix, du biais et de la volatilité requis.' };

  const { total, elapsed, bias, volatility } = odds;
  const context = `${label} · biais ${biasWord(bias)} · volatilité clôturée ${plain(volatility.ratio)}× · ${horizon.text}`;
  const basis = context + cohortText(cohort);
  // Must come before the tables, whose shares divide by `total`. The status still carries the
  // context, so the trader sees for which bias and volatility the history is short.
  if (total < minimumPotCases)
    return { status: `${basis} · historique comparable insuffisant (${total}/${minimumPotCases})` };
  const delays = elapsed ? 'estimés à la clôture de la bougie de touche' : 'en bougies';
  return {
    status: `${basis} · ${whole(total)} cas · délais sur les touches, ${delays}`,
    ladder: ladderRows(question, odds),
    levels: levelRows(question, odds),
    bracket: levels.length === 2 ? bracketText(odds) : undefined,
    chances: levels.map((_, place) => odds.levels[ladder.length + place].hits / total),
  };
}
