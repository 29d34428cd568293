/*
 * Paints the journal's forecast on a canvas: the heading, an optional impulse strip, the consensus
 * box with its units, and one card for each scenario. Places come from the geometry and most
 * wording from the card texts, so the code here decides sizes, colours and the order of painting.
 * `drawTradeGrades` starts it all, and every text goes through `write`, which makes it fit.
 * Backgrounds are filled before the texts on them, since later painting covers earlier.
 */
import type { Surface } from '../../chart/types';
import { missing } from '../../shell/formats';
import { audioNumber } from '../formats';
import { type CardBox, type TradeGradeGeometry, unitRowHeight } from './card-geometry';
import {
  type ConsensusTexts,
  caseLine,
  consensusTexts,
  directionTone,
  durationLine,
  isRiskyCard,
  periodLine,
  statusLine,
} from './card-texts';
import { shownSetupGrade } from './scale';
import type { ScenarioCard, TradeGradeSummary } from './types';

type Canvas = Pick<Surface, 'context' | 'measure'>;

interface TextStyle {
  size: number;
  color: string;
  /** Width that it must fit into. */
  width: number;
  bold?: boolean;
}

/**
 * The floor for both the scaling of a card's rows and the shrinking in `write`.
 */
const leastSize = 8;
const plain = '#f2f7fc';
/**
 * Style of the small triangle, shared by the consensus box and the cards.
 */
const opener = { size: 10, color: '#d2e5fb', width: 12 };

const fontOf = (size: number, bold = false) => `${bold ? 'bold ' : ''}${size}px system-ui`;

/** Writes a text centred on a point, smaller where it is too long. */
function write(
  { context, measure }: Canvas,
  text: string,
  x: number,
  y: number,
  { size, color, width, bold }: TextStyle,
): void {
  const taken = measure(text, fontOf(size, bold));
  // Shrinks in proportion and rounds down: size 12 taking 200 px where 150 are free becomes 9. At
  // 400 px it would be 4, so the floor of 8 applies and the maximum width given to `fillText`
  // squeezes the rest.
  const fitting = taken > width ? Math.max(leastSize, Math.floor((size * width) / taken)) : size;
  context.font = fontOf(fitting, bold);
  context.textAlign = 'center';
  context.fillStyle = color;
  context.fillText(text, x, y, width);
}

function fill({ context }: Canvas, { left, top, width, height }: CardBox, color: string): void {
  context.fillStyle = color;
  context.fillRect(left, top, width, height);
}

/** A card; the one on the side of an open consensus glows in the colour of its border. */
function frame({ context }: Canvas, box: CardBox, ground: string, glow: string | undefined): void {
  const { left, top, width, height } = box;
  context.fillStyle = ground;
  context.fillRect(left, top, width, height);
  context.strokeStyle = glow ?? '#43576c';
  context.lineWidth = glow ? 2.5 : 1;
  // The shadow is set after the ground has been filled, so that only the border glows.
  context.shadowColor = glow ?? 'transparent';
  context.shadowBlur = glow ? 8 : 0;
  context.strokeRect(left, top, width, height);
  // The blur outlives this call on the shared context; left on, it would put a glow around the
  // texts and boxes drawn next.
  context.shadowBlur = 0;
}

function drawUnits(canvas: Canvas, { consensus, timeframeRows }: TradeGradeGeometry): void {
  const { left, top, width, height } = consensus;
  // 0 is a reading of its own, "neutre". A direction that isn't in the map, such as undefined, is
  // shown as "indispo.".
  const names = new Map([
    [1, 'LONG'],
    [-1, 'SHORT'],
    [0, 'neutre'],
  ]);
  timeframeRows.forEach((units, row) => {
    // Rows are counted up from the bottom edge: of two rows the first starts two row heights above
    // it and the last one height above it.
    const rowTop = top + height - unitRowHeight * (timeframeRows.length - row);
    const column = width / units.length;
    units.forEach(({ label, direction, selected }, index) => {
      const { cell, text } = directionTone(direction);
      // One pixel is left free on either side, so neighbouring cells stand two pixels apart.
      const box = { left: left + index * column + 1, top: rowTop, width: column - 2, height: 12 };
      fill(canvas, box, cell);
      write(canvas, `${label} ${names.get(direction!) ?? 'indispo.'}`, box.left + box.width / 2, rowTop + 9, {
        size: 10,
        color: text,
        width: column - 4,
        bold: selected,
      });
    });
  });
}

function drawConsensus(canvas: Canvas, geometry: TradeGradeGeometry, texts: ConsensusTexts): void {
  const { left, top, width } = geometry.consensus;
  const middle = left + width / 2;
  const { ground, title, context, order } = texts;
  fill(canvas, geometry.consensus, ground);
  // Moved left and narrowed to make room for the triangle: in a box 300 px wide the title ends at
  // 286 at most, just where the 12 px of the triangle begin.
  write(canvas, title.text, middle - 6, top + 12, {
    size: 12,
    color: title.color,
    width: width - 16,
    bold: true,
  });
  write(canvas, '▾', left + width - 8, top + 12, opener);
  write(canvas, context.text, middle, top + 25, { size: 10, color: context.color, width });
  if (order) write(canvas, order.text, middle, top + 38, { size: 10, color: order.color, width, bold: true });
  drawUnits(canvas, geometry);
}

/** The name of the trade, on two lines where one is too narrow. */
function drawTradeType(canvas: Canvas, name: string, box: CardBox, content: number): void {
  // Sizes are meant for a content height of 144, where this gives 11; at 120 it gives 9, which is
  // also the least.
  const size = Math.max(9, Math.round((11 * content) / 144));
  const style = { size, color: '#b5dcff', width: box.width - 12, bold: true };
  const words = name.split(/\s+/);
  // Measured in the same bold font that is drawn. A single word can't be split, so `write` shrinks
  // it instead.
  const isSplit = words.length > 1 && canvas.measure(name, fontOf(size, true)) > style.width;
  // The first line takes the odd word: three words become two and one.
  const half = Math.ceil(words.length / 2);
  const lines = isSplit ? [words.slice(0, half).join(' '), words.slice(half).join(' ')] : [name];
  // Two lines start 5 px higher than a single one, so that the pair sits around the place where
  // the single line would be.
  const first = box.top + content * 0.4 + (isSplit ? 11 : 16);
  lines.forEach((line, index) => {
    write(canvas, line, box.left + box.width / 2, first + 11 * index, style);
  });
}

function drawScenario(
  canvas: Canvas,
  card: ScenarioCard,
  box: CardBox,
  tradeTypeHeight: number,
  isChosen: boolean,
): void {
  const { side, name, grade, tradeType } = card;
  const isRisky = isRiskyCard(card);
  // Risk decides the colour and the consensus decides whether it glows: a risky card on the chosen
  // side glows red, not yellow.
  const glow = isRisky ? '#ff6e87' : '#ffdc78';
  frame(canvas, box, isRisky ? '#3e222d' : '#192738', isChosen ? glow : undefined);

  // Height without the strip for the name of the trade; the shares and text sizes below refer to
  // it.
  const content = box.height - tradeTypeHeight;
  const middle = box.left + box.width / 2;
  // Rows below 0.4 move down to leave that strip free. With a content of 144 and a strip of 30,
  // the status at 0.4 stays at 57.6, while the entry at 0.5 goes from 72 to 102.
  const baseline = (share: number) => box.top + content * share + (share > 0.4 ? tradeTypeHeight : 0);
  // Text scales with the card: size 12 at a content of 144 becomes 8 at 96, and no row starts
  // smaller than that.
  const row = (share: number, text: string, size: number, color: string, bold = false) =>
    write(canvas, text, middle, baseline(share), {
      size: Math.max(leastSize, (size * content) / 144),
      color,
      width: box.width - 12,
      bold,
    });
  const sideColor = side > 0 ? '#7ee4b5' : '#ffa6b3';
  const shownGrade = shownSetupGrade(grade);
  const status = statusLine(card);
  row(0.12, name, 12, isRisky ? '#ff9eab' : sideColor, true);
  write(canvas, '▾', box.left + box.width - 12, baseline(0.12), opener);
  row(0.31, shownGrade, 28, shownGrade === missing ? '#9aadc2' : plain, true);
  if (status) row(0.4, status.text, 9, status.color, true);
  if (tradeType) drawTradeType(canvas, tradeType, box, content);
  row(0.5, `Entrée : ${audioNumber(card.entry)}`, 11, plain, true);
  row(0.59, `SL : ${audioNumber(card.stop)}`, 11, '#ffacb9');
  row(0.68, `TP : ${audioNumber(card.target)}`, 11, '#87e5ba');
  row(0.77, card.quantity?.text ?? 'Qté : —', 10, '#d7e5f3', true);
  row(0.86, durationLine(card), 10, '#a9d6ff', true);
  row(0.95, caseLine(card), 9, '#9eb4cd');
}

/** Draws the journal's forecast: its verdict, then the long and the short. */
export function drawTradeGrades(
  canvas: Canvas,
  summary: TradeGradeSummary,
  geometry: TradeGradeGeometry,
): void {
  const { header, span, impulse: strip, long, short, tradeTypeHeight } = geometry;
  const { impulse, consensus, cards } = summary;
  const title = { color: '#b8cde4', width: span - 8 };
  write(canvas, 'Prévision du Journal', header.center, header.top, { ...title, size: 11, bold: true });
  write(canvas, periodLine(summary), header.center, header.top + 13, { ...title, size: 10 });
  // Both are needed: the place from the geometry and the reading from the summary. If either is
  // missing the strip is skipped.
  if (strip && impulse) {
    const { cell, text: color } = directionTone(impulse.direction);
    const middle = strip.left + strip.width / 2;
    const style = { size: 10, color, width: strip.width - 6 };
    fill(canvas, strip, cell);
    write(canvas, impulse.label, middle, strip.top + 11, { ...style, bold: true });
    const move = `${impulse.move}${impulse.provisional ? ' · en cours' : ''}`;
    write(canvas, move, middle, strip.top + 23, style);
  }
  // Worked out once, because the cards below also need `isOpen` to know whether one of them may
  // glow.
  const texts = consensusTexts(consensus);
  drawConsensus(canvas, geometry, texts);
  for (const card of cards) {
    const isChosen = texts.isOpen && card.side === consensus.direction;
    // The box follows the side and not the position in the list, so the order of the cards doesn't
    // matter here.
    drawScenario(canvas, card, card.side > 0 ? long : short, tradeTypeHeight, isChosen);
  }
}
