import { clamp } from '../../shell/values/clamp';
import type { ConsensusTimeframe } from '../outlook/types';
import { orderConsensusTimeframes } from '../panel/consensus-units';
import type { TradeGradeSummary } from './types';

/** A rectangle in pixels of the canvas box. */
export interface CardBox {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** Where the parts of the journal's forecast stand beside the candles. */
export interface TradeGradeGeometry {
  /** Height and width of the whole block, and the left edge that is left to the candles. */
  height: number;
  span: number;
  candleLeft: number;
  /** Middle and first baseline of the title. */
  header: { center: number; top: number };
  impulse?: CardBox;
  /** The consensus without its units, and with them. */
  consensusControl: CardBox;
  consensus: CardBox;
  timeframeRows: readonly (readonly ConsensusTimeframe[])[];
  long: CardBox;
  short: CardBox;
  /** Room for the name of the trade on both cards. */
  tradeTypeHeight: number;
  /** Where the arguments may open. */
  reasons: Omit<CardBox, 'height'>;
}

/** The place that the chart gives. */
export interface CardLayout {
  left: number;
  /** Right edge of the plot. */
  right: number;
  top: number;
  /** The chart's time. */
  now: number;
}

/** Height of a row of units. */
export const unitRowHeight = 13;

const widestBlock = 156;
const leastBlock = 82;
/** Width that the candles keep in any case. */
const leastCandles = 110;
const titleHeight = 29;
const impulseHeight = 28;

/** The units in pairs, the shortest first; the 100-trade candles have a row of their own at the end. */
function unitRows(units: readonly ConsensusTimeframe[]): readonly (readonly ConsensusTimeframe[])[] {
  const timed = orderConsensusTimeframes(units.filter(({ key }) => key !== 'tick'));
  const ticks = units.filter(({ key }) => key === 'tick');
  const rows = [];
  for (let index = 0; index < timed.length; index += 2) rows.push(timed.slice(index, index + 2));
  return ticks.length ? [...rows, ticks] : rows;
}

/** Places the journal's forecast at the left of a chart; nothing on a narrow one, nor before its own time. */
export function tradeGradeGeometry(
  { asOf, cards, consensus: verdict, optionalTimeframes = [], impulse }: TradeGradeSummary,
  { left, right, top, now }: CardLayout,
): TradeGradeGeometry | undefined {
  const room = right - left;
  const span = Math.min(widestBlock, Math.max(leastBlock, Math.floor(room * 0.39)), room - leastCandles);
  if (span < leastBlock || asOf > now) return undefined;

  const tradeTypeHeight = cards.some(({ tradeType }) => tradeType) ? 20 : 0;
  const timeframeRows = unitRows([...verdict.timeframes, ...optionalTimeframes]);
  const inner = { left: left + 4, width: span - 8 };
  const consensusControl = {
    ...inner,
    top: top + titleHeight + (impulse ? impulseHeight + 4 : 0),
    height: verdict.waitLabel || verdict.orderLabel ? 45 : 32,
  };
  const unitsHeight = unitRowHeight * timeframeRows.length;
  const consensus = { ...consensusControl, height: consensusControl.height + unitsHeight };

  const width = span - 12;
  const cardHeight = clamp(width, 124, 144) + tradeTypeHeight;
  const cardsTop = consensus.top + consensus.height + 8;
  const long = { left: left + 6, top: cardsTop, width, height: cardHeight };
  const short = { ...long, top: cardsTop + cardHeight + 12 };

  const candleLeft = left + span + 4;
  const beside = candleLeft + 4;
  const besideRoom = right - beside - 4;
  const reasons =
    right - candleLeft >= 580
      ? { left: beside, top: top + 6, width: clamp(Math.floor(besideRoom * 0.83), 570, 960) }
      : { left: left + 4, top: cardsTop, width: room - 8 };
  return {
    height: short.top + cardHeight - top,
    span,
    candleLeft,
    consensusControl,
    consensus,
    timeframeRows,
    long,
    short,
    tradeTypeHeight,
    reasons,
    header: { center: left + span / 2, top: top + 11 },
    impulse: impulse && { ...inner, top: top + titleHeight, height: impulseHeight },
  };
}
