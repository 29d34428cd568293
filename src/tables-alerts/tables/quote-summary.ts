/*
 * Shows candles as cards, in one view for the rolling and fixed horizons and in another for the
 * named sessions. Both views build their cards once through the same builder, which wires the
 * clicks and returns the nodes in a map. Drawing then walks that map, looks up the bars and the
 * journal's plan under the same key and updates the nodes in place. Since drawing may be repeated
 * often, writes go through helpers that leave an unchanged page alone.
 */
import { rollingQuoteUnits } from '../../market-time/candles/quote-candles';
import { percent } from '../../market-time/indicators/averages';
import { candleRatios, rangePosition } from '../../market-time/indicators/candle-metrics';
import { frames, secondFrames } from '../../market-time/time/frames';
import type { Bar, NamedSession } from '../../market-time/types';
import { missing, number, pct, ratio, sign, whole } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { color, paint, paintAttribute } from '../../shell/paint';
import {
  appendElement,
  appendLines,
  buildMiniCandle,
  type CandlePrices,
  drawCandlePrices,
  drawCloseDistances,
  drawMiniCandle,
  type MiniCandle,
  paintBias,
  paintPercent,
  structureButton,
} from './cells';

/** The card whose button opens a chart of its own. */
const twoDayKey = 'last-48h';

/** One card: a horizon's candle, its activity and its bias. */
export interface QuoteCard {
  /**
   * Takes clicks anywhere outside its buttons, and carries `data-selected` for the shown horizon.
   */
  row: HTMLElement;
  /** The label, which opens the card. */
  horizon: HTMLButtonElement;
  partial: HTMLElement;
  change: HTMLElement;
  mini: MiniCandle;
  /**
   * Marks the open within the candle; hidden while the open's position is unknown.
   */
  openTick: HTMLElement;
  range: HTMLElement;
  candlePrices: CandlePrices;
  /**
   * Two lines, filled by `drawCloseDistances`.
   */
  closeDistances: HTMLElement[];
  /**
   * Holds the volume and both ratios; its title tells how many bars the ratios rest on.
   */
  activity: HTMLElement;
  volume: HTMLElement;
  volumeRatio: HTMLElement;
  rangeRatio: HTMLElement;
  bias: HTMLButtonElement;
  consensus: HTMLElement;
  /** The extremes may lie on other days: their times carry the date. */
  dated: boolean;
}

/** The cards of a view by the key of their unit or by the place of their session. */
export type QuoteCards<Key extends string | number> = ReadonlyMap<Key, QuoteCard>;

/** The bars behind a card. */
export interface QuoteSource {
  /**
   * The bar under way. Without it the card shows the last closed one.
   */
  current?: Bar;
  /**
   * Oldest first: the last one is taken as the latest.
   */
  closed: readonly Bar[];
  /** The data don't cover the whole window. */
  partial?: boolean;
  /** The card of a session. */
  session?: boolean;
  /** Fewest bars to compare with; usually 50. */
  baselineMinimum?: number;
}

/** What the journal thinks of a card's horizon. */
export interface QuotePlan {
  label?: string;
  /**
   * 1 for up, −1 for down, 0 for neutral; undefined when there is no opinion.
   */
  direction?: number;
  consensus?: {
    units: readonly { label: string; direction?: number }[];
    /**
     * How many of the units have a vote to count.
     */
    available: number;
    /**
     * How many of the available votes agree. When given, the card reads "2/3 alignées" instead of
     * "3/4 unités".
     */
    aligned?: number;
  };
  /** Said where there is no consensus. */
  context?: string;
  /** The horizon that the journal shows, or a session under way. */
  selected?: boolean;
}

/**
 * What differs between the card of a horizon and that of a session.
 */
interface CardActions {
  open(): void;
  openTitle: string;
  /**
   * Gets the document in which the button stands at the time of the click.
   */
  showBias(page: Document): void;
  /** What the bias button opens. */
  biasTarget: 'market-outlook' | 'bias-reasons';
  /**
   * Already built by the caller; the card moves it next to its bias button.
   */
  structure?: HTMLButtonElement;
  dated: boolean;
}

/**
 * The key must be one of `frames`: an unknown one throws as soon as the module loads.
 */
const labelOf = (key: string) => frames.find(frame => frame.key === key)!.label;

/** Key, label and whether the market structure can be asked for. */
const horizons: readonly (readonly [key: string, label: string, structure: boolean])[] = [
  ['last-month', '1 mois continu', true],
  ...rollingQuoteUnits.map(([key, label]) => [key, label, false] as const),
  ['last-4h', '4 h continu', true],
  ['last-2h', '2 h continu', true],
  ['last-1h', '1 h continu', true],
  ['last-30m', '30 min continu', true],
  ...['15m', '5m', '1m', ...secondFrames.map(({ key }) => key).reverse()].map(
    key => [key, labelOf(key), true] as const,
  ),
];

/** Builds the cards of the horizons, from a month down to 5 seconds. */
export function buildQuoteSummary(calls: {
  showStructure(key: string): void;
  selectHorizon(key: string): void;
  openTwoDayChart(): void;
}): QuoteCards<string> {
  const parent = $('quote-summary')!;
  const cards = new Map<string, QuoteCard>();
  for (const [key, label, structure] of horizons) {
    const twoDays = key === twoDayKey;
    // Serves the bias button of all horizons, and the label too except on the two-day card, whose
    // label opens a chart while its bias still selects the horizon.
    const select = () => calls.selectHorizon(key);
    const card = buildCard(parent, label, {
      open: twoDays ? () => calls.openTwoDayChart() : select,
      openTitle: twoDays ? `Ouvrir le graphique · ${label}` : `Analyser l’horizon ${label} dans le Journal`,
      showBias: select,
      biasTarget: 'market-outlook',
      structure: structure ? structureButton(key, label, calls.showStructure) : undefined,
      dated: key === 'last-month' || rollingQuoteUnits.some(([unit]) => unit === key),
    });
    // `aria-expanded` does double duty: it tells that the label unfolds a chart, and `drawPlan`
    // takes its presence as the sign not to add `aria-pressed`.
    if (twoDays) {
      card.horizon.setAttribute('aria-controls', 'quote-two-day-chart');
      card.horizon.setAttribute('aria-expanded', 'false');
    }
    cards.set(key, card);
  }
  return cards;
}

/** Builds the cards of the named sessions. The callbacks get the session's place in the list. */
export function buildSessionSummary(
  sessions: readonly NamedSession[],
  openChart: (index: number) => void,
  showBias: (index: number, page: Document) => void,
): QuoteCards<number> {
  const parent = $('quote-session-summary')!;
  // The key is the place in the list, so sources and plans must be numbered in the same order as
  // `sessions`.
  return new Map(
    sessions.map(({ label }, index) => [
      index,
      buildCard(parent, label, {
        open: () => openChart(index),
        openTitle: `Ouvrir le graphique · ${label}`,
        showBias: page => showBias(index, page),
        biasTarget: 'bias-reasons',
        dated: true,
      }),
    ]),
  );
}

/**
 * Without an explicit type a button submits the form around it.
 */
function appendButton(parent: Element, classes: string, controls?: string): HTMLButtonElement {
  const button = appendElement(parent, 'button', classes);
  button.type = 'button';
  if (controls) button.setAttribute('aria-controls', controls);
  return button;
}

/**
 * Creates the nodes of one card in reading order and wires its clicks. Texts that depend on a bar
 * stay empty until `drawQuoteSummary` fills them.
 */
function buildCard(parent: Element, label: string, actions: CardActions): QuoteCard {
  const row = appendElement(parent, 'div', 'quote-summary-unit');
  const values = appendElement(row, 'div', 'quote-summary-values');
  const horizon = appendButton(values, 'quote-summary-horizon');
  horizon.textContent = label;
  horizon.title = actions.openTitle;
  const partial = appendElement(values, 'span', 'quote-summary-partial');
  partial.textContent = 'Partiel';
  partial.title = 'Les données disponibles ne couvrent pas toute la fenêtre.';
  partial.hidden = true;
  const change = appendElement(values, 'span', 'quote-summary-change');

  const figure = appendElement(values, 'div', 'quote-candle-figure');
  const mini = buildMiniCandle(appendElement(figure, 'span', 'quote-summary-candle'));
  // A child of the candle, so it disappears with it when there is nothing to draw.
  const openTick = appendElement(mini.candle, 'span', 'quote-candle-open-tick');
  openTick.hidden = true;
  // Three labels of two lines each: the high and its time, the open and the width of the range,
  // the low and its time.
  const labels = appendElement(figure, 'div', 'quote-candle-labels');
  const [high, highTime] = appendLines(appendElement(labels, 'div', 'quote-candle-label'), 2);
  const [open, range] = appendLines(appendElement(labels, 'div', 'quote-candle-label'), 2);
  const [low, lowTime] = appendLines(appendElement(labels, 'div', 'quote-candle-label'), 2);
  range.title = 'Amplitude haut–bas, en points et en pourcentage du prix d’ouverture.';

  const closeDistances = appendLines(appendElement(values, 'div', 'quote-summary-distances'), 2);
  const activity = appendElement(values, 'div', 'quote-summary-activity');
  const [volume, volumeRatio, rangeRatio] = appendLines(activity, 3);

  const biasActions = appendElement(values, 'div', 'quote-bias-actions');
  const bias = appendButton(biasActions, 'quote-bias', actions.biasTarget);
  // Just the reasons of a session open in a dialog; the outlook is a part of the page.
  if (actions.biasTarget === 'bias-reasons') bias.setAttribute('aria-haspopup', 'dialog');
  const consensus = appendElement(biasActions, 'span', 'quote-summary-consensus');
  if (actions.structure) biasActions.append(actions.structure);

  horizon.addEventListener('click', actions.open);
  // The document is read on the click, not when the card is built, so a card that has been moved
  // to another window passes the right one.
  bias.addEventListener('click', () => actions.showBias(bias.ownerDocument));
  // Clicks on buttons bubble up to here as well. Without this test the label would open its card
  // twice, and the bias or structure button would open it on top of its own action.
  row.addEventListener('click', event => {
    if (!(event.target as Element).closest('button')) actions.open();
  });
  return {
    row,
    horizon,
    partial,
    change,
    mini,
    openTick,
    range,
    closeDistances,
    activity,
    volume,
    volumeRatio,
    rangeRatio,
    bias,
    consensus,
    dated: actions.dated,
    candlePrices: { open, high, highTime, low, lowTime },
  };
}

/** How the cards of a view are drawn. */
export interface QuoteOptions<Key> {
  /** Estimated minutes of the high and the low. */
  extremes?: ReadonlyMap<Key, Pick<Bar, 'hMinute' | 'lMinute'>>;
  /** The exact times of the extremes are only known to the second. */
  approxSeconds?: boolean;
  /** The multiple of the usual volume or range that counts as abnormal. */
  ratioThreshold?: number;
}

/** Draws all cards of a view; a card without a source says so. */
export function drawQuoteSummary<Key extends string | number>(
  cards: QuoteCards<Key>,
  sources: ReadonlyMap<Key, QuoteSource>,
  plans: ReadonlyMap<Key, QuotePlan>,
  { extremes, approxSeconds, ratioThreshold = 1.5 }: QuoteOptions<Key> = {},
): void {
  // The cards lead, not the sources: a card whose key has no source is drawn empty instead of
  // keeping old figures.
  for (const [key, card] of cards) {
    const source = sources.get(key);
    // With no closed bars the index is −1, which gives undefined, and the card counts as having no
    // bar.
    const bar = source?.current ?? source?.closed[source.closed.length - 1];
    // Both extremes of a one-minute bar lie in its own minute, so its time will do when no
    // estimate is given.
    const ownMinute = key === '1m' && bar ? { hMinute: bar.time, lMinute: bar.time } : undefined;
    drawFigure(card, bar);
    // Setting an attribute to the state it already has changes nothing in the page, unlike
    // removing and adding it.
    card.partial.toggleAttribute('hidden', !source?.partial);
    drawCandlePrices(card.candlePrices, bar, extremes?.get(key) ?? ownMinute, {
      approxSeconds,
      includeDate: card.dated,
    });
    drawCloseDistances(card.closeDistances, bar);
    drawActivity(card, source, bar, ratioThreshold);
    drawPlan(card, plans.get(key));
    // A session without a bar has no reasons to show. The button of a horizon stays usable even
    // then, since it selects the horizon.
    card.bias.toggleAttribute('disabled', Boolean(source?.session) && !bar);
  }
}

function drawFigure({ mini, openTick, change, range }: QuoteCard, bar: Bar | undefined): void {
  const close = rangePosition(bar);
  drawMiniCandle(mini, bar, close === null ? '' : ` · Clôture à ${pct(close)} du range`);
  // Puts the open in the place of the close, so the same function tells where the open lies in the
  // range.
  const open = rangePosition(bar && { ...bar, c: bar.o });
  openTick.toggleAttribute('hidden', open === null);
  // The position counts from the low upwards, `top` from the high downwards: an open at 25 % of
  // the range goes 75 % from the top.
  if (open !== null) paintPercent(openTick, 'top', 100 - open);

  // A missing bar and an unknown open both end up as NaN, so one test covers the two.
  const points = bar ? bar.c - bar.o : Number.NaN;
  const moved = Number.isFinite(points);
  const changeText = moved ? `${sign(points)} pts · ${pct(percent(points, bar?.o), true)}` : missing;
  // Trimmed because a card without a change has no colour class, which would leave a trailing
  // space.
  paint(change, `Var. ${changeText}`, `quote-summary-change ${moved ? color(points) : ''}`.trim());
  // Doesn't depend on the open: a session joined midway still shows its points, with a dash for
  // the percentage.
  const width = bar ? bar.h - bar.l : Number.NaN;
  const widthText = Number.isFinite(width)
    ? `${number(width)} pts · ${pct(percent(width, bar?.o))}`
    : missing;
  paint(range, `H–L ${widthText}`, 'quote-candle-width');
}

function drawActivity(
  { activity, volume, volumeRatio, rangeRatio }: QuoteCard,
  source: QuoteSource | undefined,
  bar: Bar | undefined,
  threshold: number,
): void {
  // A window with gaps would look quieter than it was, so it gets no ratios. The third argument
  // tells whether the bar stands apart from `closed` or is itself the last of them.
  const ratios =
    source && bar && !source.partial
      ? candleRatios(source.closed, bar, Boolean(source.current), source.baselineMinimum)
      : undefined;
  // The limit itself counts: 1.5 is marked at the default limit of 1.5. Null, undefined and 0 are
  // never marked.
  const paintRatio = (node: Element, name: string, value: number | null | undefined) =>
    paint(node, `${name} ${ratio(value)}`, value && value >= threshold ? 'quote-ratio-high' : '');
  paint(volume, `Vol. ${whole(bar?.v)}`);
  paintRatio(volumeRatio, 'Ratio volume', ratios?.volumeRatio);
  paintRatio(rangeRatio, 'Ratio volatilité', ratios?.rangeRatio);
  // A sample of 0 reads like no sample at all.
  const title = ratios?.sample
    ? `Ratios calculés sur ${ratios.sample} bougies ou fenêtres comparables terminées.`
    : 'Historique comparable insuffisant pour les ratios.';
  paintAttribute(activity, 'title', title);
}

/**
 * Looked up by the direction as text. Anything but 1, −1 and 0, undefined included, falls back to
 * the dash.
 */
const arrows: Record<string, string> = { 1: '↑', '-1': '↓', 0: 'neutre' };

/**
 * Also runs without a plan, which clears the texts and the selection left by an earlier one.
 */
function drawPlan({ row, horizon, bias, consensus }: QuoteCard, plan: QuotePlan | undefined): void {
  paintBias(bias, plan?.label, plan?.direction);
  // A long one is cut off in the card.
  paintAttribute(bias, 'title', plan?.label ?? '');
  const votes = plan?.consensus;
  // Stays undefined without a consensus, so that the context can take its place below.
  const agreement =
    votes &&
    (votes.aligned === undefined
      ? `${votes.available}/${votes.units.length} unités`
      : `${votes.aligned}/${votes.available} alignées`);
  paint(consensus, agreement ?? plan?.context ?? '', 'quote-summary-consensus');
  const units = votes?.units.map(
    ({ label, direction }) => `${label} ${arrows[String(direction)] ?? missing}`,
  );
  paintAttribute(consensus, 'title', units?.join(' · ') ?? '');
  const selected = Boolean(plan?.selected);
  // The two-day label is left out: it unfolds a chart and isn't a toggle that stays pressed.
  if (!horizon.hasAttribute('aria-expanded')) paintAttribute(horizon, 'aria-pressed', String(selected));
  row.toggleAttribute('data-selected', selected);
}
