/*
 * Turns the votes behind a unit's bias into French sentences with a picture and a side. Every
 * helper reads one part of the same row and returns undefined when that part has nothing to say,
 * so the exported function can call them in a fixed order and filter the gaps. For the regression,
 * the averages and the structure, an undefined vote means silence, while a vote of 0 still yields
 * a sentence that says there is no clear side.
 */
import { number } from '../../shell/formats';
import {
  candlestickChoice,
  chartChoice,
  priceLinesCue,
  regressionCue,
  structureCue,
} from '../analysis/visual-cues';
import { journalPercent, ratioFormat, signed, spokenPrice } from '../formats';
import { rangePriceLocation } from '../range-location';
import type { ChartChoice, JournalRow } from '../types';
import { directionLabel } from '../words';
import { averageCue } from './average-choices';
import { setupStatements } from './setup-statements';
import { failedExtremeChoices, swingBreakChoices } from './swing-choices';
import { rsiDivergenceChoices } from './unit-choices';
import { sessionVwapChoice } from './vwap-choices';

/**
 * Slope and R² are optional additions: with neither finite, the sentence is the label alone. The
 * spoken form leaves the figures out.
 */
function regressionStatement(row: JournalRow): ChartChoice | undefined {
  const vote = row.biasVotes?.regression;
  if (vote === undefined) return undefined;
  const label = vote ? `Régression ${directionLabel(vote).toLowerCase()}` : 'Régression sans tendance nette';
  const { slope, rSquared } = row.regression ?? {};
  const pace = Number.isFinite(slope) ? ` ${signed(slope)} pt/bougie` : '';
  const quality = Number.isFinite(rSquared) ? ` · R² ${journalPercent(rSquared)}` : '';
  const text = `${label}${pace}${quality}`;
  return { ...chartChoice('regression', text, regressionCue(row), vote), speech: label };
}

function averagesStatement(row: JournalRow): ChartChoice | undefined {
  const vote = row.biasVotes?.sma;
  if (vote === undefined) return undefined;
  const aligned = vote ? `SMA alignées à la ${vote > 0 ? 'hausse' : 'baisse'}` : 'SMA sans alignement';
  // Without an SMA 20 among the levels, or with a vote of 0, the sentence falls back to the
  // alignment alone.
  const sma20 = row.levels.find(({ family, label }) => family === 'SMA' && label === 'SMA 20')?.price;
  // Passed as a function, so the cue is built only when something calls it.
  const visual = () => averageCue(row, { SMA: [10, 20, 50] });
  if (!vote || sma20 === undefined)
    return { ...chartChoice('averages', aligned, visual, vote), speech: aligned };
  const relative = `prix ${vote > 0 ? 'au-dessus de la' : 'sous la'} SMA 20`;
  const text = `${relative} (${number(sma20)}) · ${aligned}`;
  return { ...chartChoice('averages', text, visual, vote), speech: relative };
}

function structureStatement(row: JournalRow): ChartChoice | undefined {
  const vote = row.biasVotes?.structure;
  if (vote === undefined) return undefined;
  // Only the sign of the vote is kept: 0.5 becomes 1 and -2 becomes -1, which keeps the direction
  // between -1 and 1.
  const side = Math.sign(vote);
  const label = `Structure ${side ? directionLabel(side).toLowerCase() : 'mixte'}`;
  // Either pivot may be absent; the one that exists is still shown.
  const pivots = [row.structure?.high, row.structure?.low].flatMap(pivot =>
    pivot ? [`${pivot.label} ${number(pivot.price)}`] : [],
  );
  const text = pivots.length ? `${label} · ${pivots.join(' / ')}` : label;
  return { ...chartChoice('structure', text, structureCue(row), side), speech: label };
}

/** The setup that decided the setup vote, when it speaks for the same side. */
function setupStatement(row: JournalRow): ChartChoice | undefined {
  // A vote of 0 stops here just like a missing one. The later match is by strict equality, so the
  // vote has to be exactly the direction of the statement.
  const vote = row.biasVotes?.setup;
  const kind = row.setups?.voteKind;
  if (!vote || !kind) return undefined;
  return setupStatements(row).find(({ concept, direction }) => concept === kind && direction === vote);
}

/**
 * Takes the first signal of the list, the one that the candlestick choices also treat as the
 * strongest.
 */
function candlestickStatement(row: JournalRow): ChartChoice | undefined {
  const signal = row.candlestickSignals?.[0];
  return signal && candlestickChoice(row, signal, row.biasVotes?.candlestick);
}

/** Where the price stands in the range of a unit without a side. */
function rangeStatement(row: JournalRow): ChartChoice | undefined {
  const { direction, reference, rangeBounds } = row;
  if (direction !== 0 || !rangeBounds || reference === undefined) return undefined;
  const { low, high } = rangeBounds;
  const location = rangePriceLocation(reference, low, high);
  // Both bounds count as inside. A price outside the range gives no statement, so the percentage
  // spoken below stays between 0 and 100: a relative position of 0.25 is said as 25.
  if (!location || location.relative < 0 || location.relative > 1) return undefined;
  const { relative, label, text } = location;
  const bounds = `${number(low)} à ${number(high)}`;
  return {
    ...chartChoice('range', `${text} · ${bounds}`, priceLinesCue(row, `Range · ${bounds}`, low, high)),
    speech: `prix dans le ${label.toLowerCase()}, à ${ratioFormat(100 * relative)} pour cent entre la borne basse ${spokenPrice(low)} et la borne haute ${spokenPrice(high)}`,
  };
}

/** The arguments that explain the bias of a unit; none while it has no direction. */
export function biasStatements(row: JournalRow | undefined): readonly ChartChoice[] {
  // A direction of 0 is finite and passes, which the range statement depends on; undefined and NaN
  // give an empty list.
  if (!row || !Number.isFinite(row.direction)) return [];
  const votes = [
    regressionStatement(row),
    averagesStatement(row),
    sessionVwapChoice(row),
    structureStatement(row),
    setupStatement(row),
    candlestickStatement(row),
    rangeStatement(row),
  ];
  // Failed extremes, swing breaks and divergences come before the votes, whose own order is that
  // of the list above.
  return [
    ...failedExtremeChoices(row),
    ...swingBreakChoices(row),
    ...rsiDivergenceChoices(row),
    ...votes.filter(statement => statement !== undefined),
  ];
}
