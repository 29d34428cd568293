import { detectCandlestickPatterns } from '../../chart/detectors/candlestick-patterns';
import { analyzeChartPatterns, minimumPatternBars } from '../../chart/detectors/chart-pattern-analysis';
import { type StructureMark, structureLiquidity } from '../../chart/detectors/chart-zones';
import { supportResistance } from '../../chart/indicators/chart-price-indicators';
import { activeFairValueGaps, activeInverseFairValueGaps } from '../../market-time/structure/fair-value-gaps';
import { activeOrderBlocks } from '../../market-time/structure/order-blocks';
import { rsiDivergences } from '../../market-time/structure/rsi-divergence';
import type { Bar } from '../../market-time/types';
import { decimal, number } from '../../shell/formats';
import { crosses, evaluateTestRule } from '../conditions/rule';
import type { ConditionUnit, UnitCondition } from '../conditions/types';
import { type Study, unitContext } from '../conditions/unit-context';

/** What a signal says about the last closed bar; empty when the bars cannot tell. */
export interface UnitAlertReading {
  matched?: boolean;
  /** The level, the zone or the figure behind it, in French. */
  value?: string;
  /** 1 bullish, -1 bearish, 0 neither. */
  direction?: number;
}

/** Newest closed bars that the detectors read. */
const sampleBars = 420;
const patternBars = 100;
/** Fewest closed bars in which the RSI can diverge from the price. */
const divergenceBars = 20;

/** An RSI has two decimals, whatever the contract's tick. */
const strengthText = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 2 });

interface Question {
  rule: UnitCondition;
  direction: number;
  unit: ConditionUnit;
  closed: readonly Bar[];
  last: Bar;
  /** The closed bars before `last`, as many as the detectors read. */
  prior(): Bar[];
  study: Study;
}

type Detector = (question: Question) => UnitAlertReading | undefined;

/**
 * Whether a condition holds at the last closed bar of a unit. Zones, structure, figures and volume levels are read as
 * the chart shows them; every other type as the strategies read it.
 */
export function unitIndicatorResult(rule: UnitCondition, unit: ConditionUnit): UnitAlertReading {
  const { closed } = unit;
  const last = closed.at(-1);
  if (!last) return {};
  const direction = rule.direction ?? 1;
  const detect = Object.hasOwn(detectors, rule.type) ? detectors[rule.type] : undefined;
  if (!detect)
    return {
      matched: evaluateTestRule(rule, { closed, tickSize: unit.tickSize || undefined }),
      direction,
    };
  const study = unitContext(unit);
  const prior = () => study('prior bars', () => closed.slice(-sampleBars - 1, -1));
  return detect({ rule, direction, unit, closed, last, prior, study }) ?? {};
}

/** A side that was found is the wanted one, or either was. */
const fits = (wanted: number, found: number) => wanted === 0 || wanted === found;

/** Whether the last close went through a price. */
function crossing({ closed, last, direction }: Question, level: number, value: string): UnitAlertReading {
  const previous = closed.at(-2);
  return { matched: previous && crosses(previous.c - level, last.c - level, direction), value, direction };
}

function volumeLevel(type: 'mode' | 'poc' | 'vwap'): Detector {
  return question => {
    const level = question.closed.length > 1 && question.unit.indicatorLevel(type, question.last);
    if (!level || !Number.isFinite(level.price)) return undefined;
    return crossing(
      question,
      level.price,
      `${level.estimated ? 'Niveau estimé' : 'Niveau'} ${number(level.price)}`,
    );
  };
}

interface Zone {
  low: number;
  high: number;
  bullish: boolean;
  /** Formed by the last of the bars. */
  isNew: boolean;
}

const gaps = (bars: Bar[]): Zone[] =>
  activeFairValueGaps(bars).map(gap => ({ ...gap, isNew: gap.index === bars.length - 2 }));
const inverseGaps = (bars: Bar[]): Zone[] =>
  activeInverseFairValueGaps(bars).map(gap => ({ ...gap, isNew: gap.index === bars.length - 1 }));
const blocks = (bars: Bar[]): Zone[] =>
  [1, -1].flatMap(side =>
    activeOrderBlocks(bars, side).map(block => ({ ...block, isNew: block.confirmed === bars.at(-1)!.time })),
  );

/** A zone that has just formed, or an older one into which the price came back without a close beyond it. */
function zone(name: string, find: (bars: Bar[]) => Zone[], fewestBars: number, side?: number): Detector {
  return ({ rule, direction: asked, closed, last, prior, study }) => {
    if (closed.length < fewestBars) return undefined;
    const direction = side ?? asked;
    const isWanted = ({ bullish }: Zone) => bullish === direction > 0;
    const found =
      rule.event === 'created'
        ? study(`new ${name}`, () => find(closed.slice(-sampleBars))).findLast(
            candidate => isWanted(candidate) && candidate.isNew,
          )
        : study(name, () => find(prior())).findLast(
            candidate =>
              isWanted(candidate) &&
              last.l <= candidate.high &&
              last.h >= candidate.low &&
              (candidate.bullish ? last.c >= candidate.low : last.c <= candidate.high),
          );
    return {
      matched: Boolean(found),
      value: found && `Zone ${number(found.low)} – ${number(found.high)}`,
      direction,
    };
  };
}

/** Fewest bars that can hold a confirmed swing and the bar that breaks it. */
const structureBars = 7;
const marksNow = ({ study, closed }: Question) =>
  study('structure', () => structureLiquidity(closed.slice(-sampleBars)));
const marksBefore = ({ study, prior }: Question) =>
  study('structure before', () => structureLiquidity(prior()));

/** A swing that the last bar broke or swept. */
function structure(kind: StructureMark['kind']): Detector {
  return question => {
    const { closed, last, direction } = question;
    if (closed.length < structureBars) return undefined;
    const mark = marksNow(question).find(
      ({ kind: found, end, bullish }) =>
        found === kind && end === last.time && fits(direction, bullish ? 1 : -1),
    );
    if (!mark) return { matched: false, direction };
    return { matched: true, value: `Niveau ${number(mark.price)}`, direction: mark.bullish ? 1 : -1 };
  };
}

/** The swing that still holds liquidity: a new one, or one that the last bar reached. */
function liquidity(kind: 'BSL' | 'SSL'): Detector {
  return question => {
    const { rule, closed, last } = question;
    if (closed.length < structureBars) return undefined;
    const isOpen = (mark: StructureMark) => mark.kind === kind;
    const before = marksBefore(question).find(isOpen);
    if (rule.event === 'created') {
      const now = marksNow(question).find(isOpen);
      return {
        matched: now !== undefined && now.time !== before?.time,
        value: now && `Liquidité ${number(now.price)}`,
        direction: 0,
      };
    }
    if (!before) return undefined;
    const { price } = before;
    const isHigh = kind === 'BSL';
    return {
      matched: isHigh ? last.h >= price : last.l <= price,
      value: `Liquidité ${number(price)}`,
      direction: isHigh ? 1 : -1,
    };
  };
}

const detectors: Partial<Record<string, Detector>> = {
  mode: volumeLevel('mode'),
  poc: volumeLevel('poc'),
  vwap: volumeLevel('vwap'),

  fvg: zone('fvg', gaps, 3),
  ifvg: zone('ifvg', inverseGaps, 3),
  block: zone('blocks', blocks, 8),
  'bull-block': zone('blocks', blocks, 8, 1),
  'bear-block': zone('blocks', blocks, 8, -1),

  bos: structure('BOS'),
  choch: structure('CHoCH'),
  sweep: structure('Liquidity Sweeps'),
  bsl: liquidity('BSL'),
  ssl: liquidity('SSL'),

  'support-break'(question) {
    const { rule, direction, unit, closed, prior, study } = question;
    const { length, threshold: ticks = 10 } = rule;
    if (closed.length < 10 || !(unit.tickSize > 0)) return undefined;
    const touches = Math.max(2, length ?? 0);
    const levels = study(`support ${touches} ${ticks}`, () =>
      supportResistance(prior(), unit.tickSize, { touches, ticks, requireSweep: false }),
    );
    const level = levels.find(({ field }) => field === (direction > 0 ? 'h' : 'l'));
    return level && crossing(question, level.price, `Niveau ${number(level.price)}`);
  },

  pattern({ rule: { pattern = 'all' }, direction, closed, last, study }) {
    if (closed.length < minimumPatternBars) return undefined;
    const figures = study('chart figures', () => analyzeChartPatterns(closed.slice(-patternBars), true));
    const found = figures.find(
      figure =>
        figure.time === last.time &&
        fits(direction, figure.direction) &&
        (pattern === 'all' || figure.name === pattern),
    );
    return { matched: Boolean(found), value: found?.name, direction: found?.direction ?? direction };
  },

  candlestick({ rule: { candlePattern = 'all' }, direction, unit, closed, last, study }) {
    const tickSize = unit.tickSize || undefined;
    const patterns = study('candlesticks', () =>
      detectCandlestickPatterns(closed, { tickSize, lookback: 2 }),
    );
    const found = patterns.find(
      candidate =>
        candidate.confirmedAt === last.time &&
        !candidate.invalid &&
        fits(direction, candidate.direction) &&
        (candlePattern === 'all' || candidate.id === candlePattern),
    );
    return { matched: Boolean(found), value: found?.name, direction: found?.direction ?? direction };
  },

  'rsi-divergence'({ rule: { divergence }, direction, unit, closed, last, study }) {
    if (closed.length < divergenceBars) return undefined;
    const found = study('RSI divergences', () => rsiDivergences(closed, unit.tickSize)).find(
      candidate =>
        candidate.confirmedAt === last.time &&
        fits(direction, candidate.direction) &&
        (!divergence || candidate.kind === divergence),
    );
    if (!found) return { matched: false, direction };
    const { first, last: end } = found;
    const strength = `RSI ${strengthText(first.rsi)} → ${strengthText(end.rsi)}`;
    return {
      matched: true,
      value: `Prix ${number(first.price)} → ${number(end.price)} · ${strength}`,
      direction: found.direction,
    };
  },
};
