/*
 * Prices the targets and stops of a drafted entry, and turns a line dropped on the chart back into
 * a distance in ticks. A drop ends in `placeChartEntryTarget`, which stages a new draft on the
 * board; the lines are then built from that draft's bracket, so nothing here keeps a moved price.
 */
import { roundToTick } from '../../market-time/levels/price-grid';
import { targetStopLevels } from '../../market-time/levels/price-levels';
import { number } from '../../shell/formats';
import { counted } from '../../shell/french';
import { allocateBracket, bracketQuantities } from '../risk/orders/bracket-allocation';
import { directionOf } from '../sides';
import { levelTags } from '../targets/distances';
import type { BracketLevel } from '../targets/types';
import { tagColor } from './colors';
import type { EntryBracket, LineDrag, OrderBoard, OrderLevel } from './types';

/**
 * Replaces the level with the same tag or inserts it, in the order of `levelTags`. Levels with a
 * tag outside that list fall away.
 */
const withLevel = (levels: readonly BracketLevel[], level: BracketLevel) =>
  levelTags.flatMap(tag => (tag === level.tag ? level : levels.filter(other => other.tag === tag)));

/** The prices of a drafted entry's levels that get contracts. */
export function chartEntryTargetLevels({ order, price, levels, contract }: EntryBracket) {
  const quantities = bracketQuantities(allocateBracket(order.quantity, levels));
  const side = order.side === 'buy' ? 'long' : 'short';
  return targetStopLevels({ entry: price, contracts: order.quantity, side, levels }, contract).flatMap(
    level => {
      // A level that is allotted no contracts gets no line.
      const quantity = quantities.get(level.label);
      return quantity ? { tag: level.label, price: level.price, quantity } : [];
    },
  );
}

/** Sets a level of the drafted entry, as a distance: it follows the price at which the entry fills. */
export function placeChartEntryTarget(
  board: OrderBoard,
  bracket: EntryBracket,
  tag: string,
  raw: number,
): void {
  const draft = board.draft();
  // The drag carries the bracket it began with. If another one has been staged since, the drop is
  // ignored rather than undoing it.
  if (draft?.bracket !== bracket) return;
  const { tickSize } = bracket.contract;
  const price = roundToTick(raw, tickSize);
  const above = tag.startsWith('TP') === (bracket.order.side === 'buy');
  // Counted towards the level's proper side. With a buy at 100 and ticks of 0.25, a TP at 101
  // gives 4, while an SL at 101 gives -4 and is refused below.
  const ticks = Math.round((above ? price - bracket.price : bracket.price - price) / tickSize);
  // Written this way to refuse NaN as well as 0, a drop on the entry itself.
  if (!(ticks > 0)) {
    board.say(`${tag} doit être ${above ? 'au-dessus' : 'au-dessous'} du prix de l’entrée.`);
    return;
  }
  const levels = withLevel(bracket.levels, { tag, value: ticks, unit: 'ticks' });
  // `changed` also keeps the draft alive when direct sending is switched on.
  const next = draft.withBracket?.({ ...bracket, levels, changed: true });
  if (!next) return;
  board.stage(next);
  board.arm();
  board.say(`${tag} à ${number(price)} · ${counted(ticks, 'tick')} de l’entrée.`);
}

function entryLine(bracket: EntryBracket, tag: string, price: number, quantity: number): OrderLevel {
  const { order, contract, costs } = bracket;
  return {
    id: `entry:${tag}`,
    role: 'bracket',
    kind: 'replay-bracket',
    label: tag,
    tag,
    price,
    color: tagColor(tag),
    contracts: { count: quantity, prefix: tag },
    exit: {
      quantity,
      position: { quantity: directionOf(order.side), average: bracket.price },
      contract,
      costs,
      since: 'planned',
      stopMarket: tag.startsWith('SL'),
    },
  };
}

/** The lines of a drafted entry's levels. */
export function entryBracketLines(board: OrderBoard, bracket: EntryBracket): OrderLevel[] {
  return chartEntryTargetLevels(bracket).map(({ tag, price, quantity }) => ({
    ...entryLine(bracket, tag, price, quantity),
    // `lineId` must equal the id from `entryLine`: the held line is found by it, and a drag whose
    // id is missing is ended.
    drag: () => ({
      price,
      lineId: `entry:${tag}`,
      drop: to => placeChartEntryTarget(board, bracket, tag, to),
    }),
  }));
}

/** The drag that sets a level of the drafted entry under the pointer. */
export function entryPlacement(
  board: OrderBoard,
  bracket: EntryBracket,
  tag: string,
  price: number,
): LineDrag {
  // Under the pointer the level is an absolute price; only the drop makes it a distance. Its
  // quantity is worked out once and stays the same while the line moves.
  const levels = withLevel(bracket.levels, { tag, value: price, unit: 'price' });
  const quantity = chartEntryTargetLevels({ ...bracket, levels }).find(level => level.tag === tag)?.quantity;
  return {
    price,
    placing: true,
    line: to => entryLine(bracket, tag, to, quantity ?? 0),
    drop: to => placeChartEntryTarget(board, bracket, tag, to),
  };
}
