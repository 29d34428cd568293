/*
 * Gathers the arguments for and against the bias into one ordered list, which is then split into
 * columns by the sign of their direction. The general horizon draws on the recap of several units,
 * a single horizon on its main unit and, for some, on the others as confirmation. Arguments taken
 * from a recap unit get its key and label in front, so that equal ones from two units stay apart.
 * Sources may yield `undefined`, which is filtered out at the very end.
 */
import { number } from '../../shell/formats';
import { supplementalBiasFrames } from '../analysis/bias-weights';
import { priceLinesCue } from '../analysis/visual-cues';
import { biasStatements } from '../arguments/bias-statements';
import { candlestickChoices } from '../arguments/candlestick-choices';
import { journalArguments } from '../arguments/journal-arguments';
import { averageCrossChoices, waveChoices } from '../arguments/unit-choices';
import type { RecapUnit } from '../outlook/types';
import type { JournalPass } from '../pass/record';
import type { ChartChoice } from '../types';

/** Candlestick patterns that the general horizon lists. */
const mostCandlesticks = 2;

/** Arguments of a unit as they stand among those of others. */
const named = ({ key, label }: Pick<RecapUnit, 'key' | 'label'>, items: readonly ChartChoice[]) =>
  items.map(item => ({ ...item, key: `${key}:${item.key}`, text: item.text && `${label} · ${item.text}` }));

/** The bounds of the range in which the price stands, and how a range is traded. */
function rangeChoices({ bias, context, units }: JournalPass): ChartChoice[] {
  const { plan, main } = bias;
  // The range of the context goes before that of the plan, so the bounds shown needn't be the
  // plan's.
  const range = context.range ?? plan.range;
  if (!range) return [];
  // The row tells which unit the price lines belong to; a range without a key is that of the main
  // unit.
  const row = range.key === undefined ? main : units.row(range.key);
  const bound = (key: string, name: string, price: number): ChartChoice => {
    const text = `${name} ${number(price)}`;
    return { key, text, visual: priceLinesCue(row, text, price) };
  };
  const choices = [
    bound('range-low', 'Bas du range', range.low),
    bound('range-high', 'Haut du range', range.high),
  ];
  // The plan for both sides is added only while the plan's own range favours no side, has no
  // location and the news hasn't adjusted the plan. The bounds above are given regardless.
  if (plan.range && !plan.newsAdjusted && !plan.range.positionSide && !plan.range.location)
    choices.push({ key: 'range-plan', text: 'Long · TP haut, SL bas | Short · TP bas, SL haut' });
  return choices;
}

function generalCandlesticks(
  recap: readonly RecapUnit[],
  found: readonly ChartChoice[],
): readonly ChartChoice[] {
  // The cut to two units comes before the check for those already told. If units A, B and C have
  // patterns and A's is among the arguments found, only B adds one; C doesn't move up.
  return recap
    .filter(({ row }) => row?.candlestickSignals?.length)
    .slice(0, mostCandlesticks)
    .filter(({ key }) => !found.some(item => item.key.startsWith(`argument:${key}:candlestick`)))
    .flatMap(unit => named(unit, candlestickChoices(unit.row).slice(0, 1)));
}

function generalItems(pass: JournalPass): readonly (ChartChoice | undefined)[] {
  // The defaults let a plan without these lists pass through as one with nothing to add.
  const { recap = [], argumentsFound = [], highlights = [] } = pass.bias.plan;
  return [
    pass.context.orderBlock,
    ...argumentsFound,
    ...generalCandlesticks(recap, argumentsFound),
    ...recap.flatMap(unit => named(unit, averageCrossChoices(unit.row))),
    ...highlights,
    ...rangeChoices(pass),
    ...recap.flatMap(unit => named(unit, waveChoices(unit.row))),
  ];
}

/** A long sliding unit says little itself: the other units of its horizon add their best argument. */
function confirmations({ bias, context }: JournalPass): readonly ChartChoice[] {
  // Applies only when the main unit is one of the supplemental frames; otherwise there is nothing
  // to confirm.
  if (bias.mainKey === undefined || !supplementalBiasFrames.includes(bias.mainKey)) return [];
  // The first unit of the consensus is skipped. A unit without a statement adds nothing, and the
  // others give their first one alone.
  return context.consensus.units.slice(1).flatMap(({ key, label, row, direction }) => {
    const [statement] = biasStatements(row);
    if (!statement) return [];
    return [
      {
        ...statement,
        key: `confirmation:${key}`,
        text: `${row?.label ?? label} · ${statement.text}`,
        direction,
      },
    ];
  });
}

function unitItems(pass: JournalPass): readonly (ChartChoice | undefined)[] {
  const { main, mainKey, plan } = pass.bias;
  // The swings have a list of their own in the outlook, so the arguments on swing breaks are
  // dropped when there are any, lest they be told twice.
  const hasSwings = pass.context.swings.length > 0;
  // The regime argument gives way when the regime shift has the same key as the main unit.
  return [
    plan.regimeShift?.key === mainKey ? undefined : plan.regimeArgument,
    ...journalArguments(main).filter(({ audioSection }) => !hasSwings || audioSection !== 'swingBreaks'),
    ...rangeChoices(pass),
    ...confirmations(pass),
  ];
}

/** Everything that speaks for or against the bias of the horizon, in its order. */
export function signalItems(pass: JournalPass): readonly ChartChoice[] {
  const { bias, context, trade } = pass;
  const { recent, openingTests = [] } = bias.plan;
  const { alignments, alignmentRow, news } = context;
  // The recent argument is added only when it comes from another unit than the main one, and its
  // label then says which.
  const elsewhere = recent && recent.key !== bias.mainKey ? recent : undefined;
  return [
    trade?.fibonacci,
    ...(elsewhere?.argument ? named(elsewhere, [elsewhere.argument]) : []),
    ...(bias.general && alignmentRow ? named(alignmentRow, alignments) : []),
    ...(bias.general ? generalItems(pass) : unitItems(pass)),
    ...openingTests,
    ...(news?.items ?? []).map(({ key, title, pointsLabel, direction }) => ({
      key: `news:${key}`,
      text: `${title} · ${pointsLabel} pts`,
      direction,
    })),
  ].filter(item => item !== undefined);
}

/** The items of one side; an empty side says so. */
export function signalColumn(items: readonly ChartChoice[], side: number): readonly ChartChoice[] {
  // The sign alone counts: a direction of 2 goes to side 1 and a missing one to side 0.
  const own = items.filter(({ direction }) => Math.sign(direction ?? 0) === side);
  // The key carries the side, so that the placeholders of two empty columns don't share one.
  return own.length ? own : [{ key: `empty:${side}`, text: 'Aucun signal' }];
}
