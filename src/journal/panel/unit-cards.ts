/*
 * Draws one card per unit with its trend, its lines of arguments and a fold-out with the distances
 * to the averages. A table of readers sets both which lines a card has and how a row fills them.
 * Cards are made when their unit first appears in a pass, then kept and hidden while it is
 * switched off. To save work, a card out of sight is passed over and the distances wait until they
 * are unfolded.
 */
import { missing, number, whole } from '../../shell/formats';
import { makeElement } from '../../shell/make-element';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import type { Sight } from '../../shell/sight';
import { candleCue, priceLinesCue } from '../analysis/visual-cues';
import { averageCue } from '../arguments/average-choices';
import { candlestickChoices } from '../arguments/candlestick-choices';
import { priceLevelChoices } from '../arguments/level-choices';
import { setupStatements } from '../arguments/setup-statements';
import { stretchChoice } from '../arguments/stretch-choice';
import { distanceText, formatRatio, nearestLevels } from '../arguments/texts';
import { extremesTone, textTone } from '../arguments/tones';
import {
  candleChoices,
  extremeChoices,
  patternChoices,
  technicalChoices,
  trendChoices,
  waveChoices,
} from '../arguments/unit-choices';
import { barVolatilityLabel } from '../arguments/volatility-label';
import type { JournalPass } from '../pass/record';
import type { ChartChoice, JournalRow } from '../types';
import { commentaryFrames } from '../units';
import { joined } from './bias-lines';
import type { ChoiceLists } from './choice-lists';

function ratioChoices(row: JournalRow): readonly ChartChoice[] {
  // Without a bar there is no volume to read, so the line stays empty.
  if (!row.bar) return [];
  const text = joined([
    barVolatilityLabel(row.bar) || 'Volatilité H–L indisponible',
    `Ratio de volatilité ${formatRatio(row.rangeRatio)}`,
    `Volume ${whole(row.bar.v)}`,
    `Ratio de volume ${formatRatio(row.volumeRatio)}`,
  ]);
  // The visual is a function here, so the cue is worked out only when it is asked for and not at
  // each draw.
  return [{ key: 'ratios', text, visual: () => candleCue(row, text) }];
}

/** The Fibonacci levels and the averages next to the price. */
function levelChoices(row: JournalRow): readonly ChartChoice[] {
  // Each family is searched on its own, so Fibonacci levels come before averages whatever their
  // distance from the price.
  const levels = ['Fibo', 'SMA'].flatMap(family => nearestLevels(row.levels, family, row.reference));
  return levels.map(({ label, price }) => {
    const text = `${label} ${number(price)}`;
    return { key: label, text, visual: () => priceLinesCue(row, text, price) };
  });
}

function distanceChoices(row: JournalRow): readonly ChartChoice[] {
  // A length can lack one of its two averages; the filter drops that one, which is what allows
  // `distance!` below. With -3.5 points the direction is -1.
  return (row.extremes?.distances ?? []).flatMap(({ length, ema, sma }) =>
    ([['EMA', ema] as const, ['SMA', sma] as const] as const)
      .filter(([, distance]) => distance)
      .map(([family, distance]) => ({
        key: `${family}:${length}`,
        text: `${family} ${length} ${distanceText(distance)}`,
        visual: () => averageCue(row, { [family]: [length] }),
        direction: Math.sign(distance!.points),
      })),
  );
}

function extremeLine(row: JournalRow): readonly ChartChoice[] {
  // The stretch, when there is one, leads the line ahead of the other extremes.
  const stretch = stretchChoice(row, row.stretchHigher);
  return stretch ? [stretch, ...extremeChoices(row)] : extremeChoices(row);
}

/** The lines of a card in their order. */
const lineReaders: Readonly<Record<string, (row: JournalRow) => readonly ChartChoice[]>> = {
  signals: row => [...technicalChoices(row), ...waveChoices(row)],
  ratios: ratioChoices,
  levels: levelChoices,
  extremes: extremeLine,
  candle: candleChoices,
  trends: row => [...trendChoices(row), ...priceLevelChoices(row)],
  patterns: row => [...candlestickChoices(row), ...patternChoices(row)],
  setups: setupStatements,
};

/**
 * What a card keeps between passes: its elements, so that they are updated in place, and the row
 * it was last drawn from.
 */
interface Card {
  element: HTMLElement;
  title: HTMLElement;
  /**
   * Keyed by the names in `lineReaders`, so a reader added there gets its paragraph and its
   * updates without further change.
   */
  lines: Readonly<Record<string, HTMLElement>>;
  averages: HTMLDetailsElement;
  distances: HTMLElement;
  row?: JournalRow;
}

function makeCard(page: Document): Card {
  const title = makeElement(page, 'h3');
  // The paragraphs follow the order of the keys in `lineReaders`, so moving an entry there moves
  // the line on new cards.
  const lines = Object.fromEntries(
    Object.keys(lineReaders).map(name => [name, makeElement(page, 'p', { className: 'journal-line' })]),
  );
  const distances = makeElement(page, 'p', { className: 'journal-line' });
  const summary = makeElement(page, 'summary', {}, 'Écarts du prix aux EMA et SMA');
  const averages = makeElement(page, 'details', {}, summary, distances);
  const element = makeElement(
    page,
    'article',
    { className: 'journal-card' },
    title,
    ...Object.values(lines),
    averages,
  );
  return { element, title, lines, averages, distances };
}

/** The cards of the units in a part of the page. Gives back what draws from a pass those that can be seen. */
export function createUnitCards(
  container: HTMLElement,
  lists: ChoiceLists,
  sight: Sight,
): (pass: JournalPass) => void {
  const cards = new Map<string, Card>();

  /** A new card stands in the order of the units, whenever its unit was switched on. */
  function addCard(key: string): Card {
    const card = makeCard(container.ownerDocument);
    const order = commentaryFrames.map(frame => frame.key);
    // The card itself is passed on, not its row, so unfolding shows the row of the latest draw.
    card.averages.addEventListener('toggle', () => drawDistances(card));
    // Finds the nearest later unit that already has a card. With the order A, B, C, D and cards
    // for A and D, a card for B goes before D; where no later one exists, `null` puts it at the
    // end.
    const next = order.slice(order.indexOf(key) + 1).find(later => cards.has(later));
    container.insertBefore(card.element, next === undefined ? null : cards.get(next)!.element);
    cards.set(key, card);
    sight.follow(card.element);
    return card;
  }

  function drawDistances({ averages, distances, row }: Card): void {
    // Called both by a draw and by the fold-out opening; while folded, or before the first draw,
    // it does nothing.
    if (row && averages.open) lists.update(distances, distanceChoices(row));
  }

  function drawCard(card: Card, row: JournalRow): void {
    const { title, lines, averages } = card;
    // Stored before the distances are drawn below, since `drawDistances` reads the row from the
    // card.
    card.row = row;
    const tone = textTone(row.direction, row.strength);
    paintText(title, joined([row.label, row.trend ?? missing]));
    paintAttribute(title, 'data-text-tone', tone);
    paintAttribute(lines.signals, 'data-text-tone', tone);
    paintAttribute(lines.extremes, 'data-text-tone', extremesTone(row.extremes));
    for (const [name, read] of Object.entries(lineReaders)) lists.update(lines[name], read(row));
    // An open fold-out stays open while hidden, so it returns as the trader left it.
    paintHidden(averages, !row.extremes?.distances.length);
    drawDistances(card);
  }

  return ({ units, market }) => {
    // Goes over the cards rather than the rows, so that a unit which has left the pass is hidden
    // as well.
    for (const [key, { element }] of cards) paintHidden(element, !market.choices.enabled(key));
    for (const row of units.rows) {
      const card = cards.get(row.key) ?? addCard(row.key);
      // A card is drawn the first time wherever it stands, so it never comes into view blank.
      // After that it must be in sight or hold a pressed choice, whose cue has to follow the new
      // row even when the card is scrolled away.
      if (!card.row || sight.sees(card.element) || lists.isPressedIn(card.element)) drawCard(card, row);
    }
  };
}
