import { html, render } from 'lit-html';
import type { MarketState } from '../../feeds/types';
import { firstBarFrom } from '../../market-time/candles/bars';
import { movingAverageTrend, smaTrend, type TrendReading } from '../../market-time/indicators/average-trend';
import { emaSeries, percent, smaDefinitions, smaSeries } from '../../market-time/indicators/averages';
import { rangePosition, rollingWindow } from '../../market-time/indicators/candle-metrics';
import { type MarketStructure, marketStructure } from '../../market-time/structure/patterns';
import { minute } from '../../market-time/time/clock';
import type { Bar, PriceMark } from '../../market-time/types';
import { missing, number, timeFormat } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { paint } from '../../shell/paint';
import { biasCell, pivotLabels, recentPriceAge } from './technical-summary';

/** Observations from which a success rate says something. */
const enoughObservations = 30;
/** The first closed bar with a full set of trend averages. */
const firstGradedBar = 54;
/** Closed bars in which the market structure is looked for, with room for the pivots' neighbours. */
const structureReach = 50;

/** A horizon of the report: the unit whose averages and structure speak for it, with the length of its bars. */
export interface ReportHorizon {
  minutes: number;
  key: string;
  interval: number;
}

/** The horizons of the report. */
const reportHorizons: readonly ReportHorizon[] = [
  { minutes: 15, key: '5m', interval: 5 },
  { minutes: 30, key: '15m', interval: 15 },
  { minutes: 60, key: '30m', interval: 30 },
];

/** How often a grade was seen in the market's own history, and how often it came true. */
export interface GradeRecord {
  n: number;
  successes: number;
}

/** One row of the report. */
export interface HorizonReport {
  minutes: number;
  grade?: string;
  structure?: MarketStructure;
  n: number;
  /** Share of successes, from 30 observations on. */
  rate?: number;
}

/** The report at the market's last price. */
export interface TechnicalReport {
  last: PriceMark;
  horizons: HorizonReport[];
}

/** The bias that the averages, the place in the range and the market structure agree on. */
export function gradeBias(
  sma: TrendReading | null,
  ema: TrendReading | null,
  position: number | null,
  structure: MarketStructure['direction'] | undefined,
): string | undefined {
  if (!sma || !ema || position === null) return undefined;
  const direction = sma.direction === ema.direction ? sma.direction : undefined;
  const bullish = direction === 'Bull' && position >= 60 && structure !== 'Bear';
  const bearish = direction === 'Bear' && position <= 40 && structure !== 'Bull';
  if (!bullish && !bearish) return 'Range';
  const atExtreme = bullish ? position >= 80 : position <= 20;
  const clear = sma.strength === 'Strong' && ema.strength === 'Strong';
  const strength = structure !== direction ? 'Faible' : atExtreme && clear ? 'Fort' : 'Modéré';
  return `${bullish ? 'Haussier' : 'Baissier'} · ${strength}`;
}

/** The range and close of `count` consecutive minutes from `index`; nothing when one is missing. */
export function completeWindow(
  bars: readonly Bar[],
  index: number,
  count: number,
): Pick<Bar, 'h' | 'l' | 'c'> | undefined {
  const last = bars[index + count - 1];
  if (index < 0 || !last || last.time - bars[index].time !== (count - 1) * minute) return undefined;
  let { h, l } = last;
  for (let at = index; at < index + count - 1; at++) {
    if (bars[at].h > h) h = bars[at].h;
    if (bars[at].l < l) l = bars[at].l;
  }
  return { h, l, c: last.c };
}

function succeeded(grade: string, past: Pick<Bar, 'h' | 'l' | 'c'>, future: Pick<Bar, 'h' | 'l' | 'c'>) {
  if (grade === 'Range') return future.h <= past.h && future.l >= past.l;
  return grade.startsWith('Haussier') ? future.c > past.c : future.c < past.c;
}

/** How far the history of a unit was read. A replay lengthens its lists in place: only the new bars are then read. */
interface HistoryWalk {
  minutes: readonly Bar[];
  minuteCount: number;
  lastMinute?: Bar;
  closedCount: number;
  lastClosed?: Bar;
  averages: (number | null)[][][];
  next: number;
  allowedFrom: number;
  grades: Map<string, GradeRecord>;
}

const walks = new WeakMap<readonly Bar[], HistoryWalk>();

const continues = (walk: HistoryWalk, closed: readonly Bar[], minutes: readonly Bar[]) =>
  walk.minutes === minutes &&
  minutes[walk.minuteCount - 1] === walk.lastMinute &&
  closed[walk.closedCount - 1] === walk.lastClosed;

/**
 * How each grade would have done at the close of a unit's past bars. Each observation reads only what was known then,
 * and no two of them share a minute of their future.
 */
export function historicalResults(
  closed: readonly Bar[],
  minutes: readonly Bar[],
  horizon: Pick<ReportHorizon, 'minutes' | 'interval'>,
): ReadonlyMap<string, GradeRecord> {
  const known = walks.get(closed);
  const resumed = known && continues(known, closed, minutes) ? known : undefined;
  if (resumed?.minuteCount === minutes.length && resumed.closedCount === closed.length) return resumed.grades;
  const walk: HistoryWalk = resumed ?? {
    minutes,
    minuteCount: 0,
    closedCount: 0,
    averages: [],
    next: firstGradedBar,
    allowedFrom: -Infinity,
    grades: new Map(),
  };
  walks.set(closed, walk);
  if (walk.closedCount !== closed.length)
    walk.averages = [smaSeries, emaSeries].map(series =>
      smaDefinitions.map(([length, field]) => series(closed, length, field)),
    );
  Object.assign(walk, {
    minuteCount: minutes.length,
    lastMinute: minutes.at(-1),
    closedCount: closed.length,
    lastClosed: closed.at(-1),
  });

  const span = horizon.minutes * minute;
  const knownUntil = (minutes.at(-1)?.time ?? -Infinity) + minute;
  for (; walk.next < closed.length; walk.next++) {
    const index = walk.next;
    const start = closed[index].time + horizon.interval * minute;
    if (start + span > knownUntil) break;
    if (start < walk.allowedFrom) continue;
    const at = firstBarFrom(minutes, start);
    if (minutes[at]?.time !== start || minutes[at - 1]?.time !== start - minute) continue;
    const past = completeWindow(minutes, at - horizon.minutes, horizon.minutes);
    const future = completeWindow(minutes, at, horizon.minutes);
    if (!past || !future) continue;
    const [smas, emas] = walk.averages.map(list => list.map(values => averageAt(values, index)));
    const structure = marketStructure(closed.slice(Math.max(0, index + 1 - structureReach), index + 1));
    const grade = gradeBias(
      smaTrend(smas, past.c),
      movingAverageTrend(emas, past.c),
      rangePosition(past),
      structure.direction,
    );
    if (!grade) continue;
    const record = walk.grades.get(grade) ?? { n: 0, successes: 0 };
    record.n++;
    if (succeeded(grade, past, future)) record.successes++;
    walk.grades.set(grade, record);
    walk.allowedFrom = start + span;
  }
  return walk.grades;
}

/** What the trends read of an average as it stood at a bar. */
function averageAt(values: readonly (number | null)[], index: number) {
  const value = values[index];
  if (value === null) return null;
  const earlier = values[index - 5] ?? null;
  return { value, change: earlier === null ? null : percent(value - earlier, earlier) };
}

function reportHorizon(
  market: MarketState,
  horizon: ReportHorizon,
  price: number,
  now: number,
): HorizonReport {
  const { minutes, key, interval } = horizon;
  const series = market.series.get(key);
  const minuteSeries = market.series.get('1m');
  const newest = series?.closed.at(-1);
  const history = minuteSeries?.sessionMinutes;
  if (
    !series ||
    !newest ||
    series.error ||
    !minuteSeries ||
    minuteSeries.error ||
    !history?.length ||
    now - newest.time > (2 * interval + 1) * minute
  )
    return { minutes, n: 0 };
  const structure = marketStructure(series.closed);
  const grade = gradeBias(
    smaTrend(series.smas, price),
    movingAverageTrend(series.emaMetrics, price),
    rangePosition(rollingWindow(minuteSeries, minutes, now).bar),
    structure.direction,
  );
  const record = grade ? historicalResults(series.closed, history, horizon).get(grade) : undefined;
  const { n, successes } = record ?? { n: 0, successes: 0 };
  return { minutes, grade, structure, n, rate: n >= enoughObservations ? successes / n : undefined };
}

/** The report of a market at `now`; nothing without a fresh price of a connected feed. */
export function technicalReport(market: MarketState | undefined, now: number): TechnicalReport | undefined {
  const last = market?.last;
  if (!market?.feedReady || !last || !Number.isFinite(last.price) || now - last.time > recentPriceAge)
    return undefined;
  return {
    last,
    horizons: reportHorizons.map(horizon => reportHorizon(market, horizon, last.price, now)),
  };
}

/** Draws the technical report, or says what it waits for. */
export function drawTradeReport(market: MarketState | undefined, now: number): void {
  const report = technicalReport(market, now);
  $('trade-report-table')!.toggleAttribute('hidden', !report);
  paint(
    $('trade-report-status')!,
    report
      ? `Dernier prix ${number(report.last.price)} · ${timeFormat(report.last.time)} NY`
      : 'En attente d’un cours récent et d’un flux connecté.',
    'detail',
  );
  if (!report) return;
  const rows = report.horizons.map(({ minutes, grade, structure, n, rate }) => {
    const success = rate === undefined ? missing : `${number(rate * 100)} %`;
    return html`<tr>
      <th scope="row">${minutes} min</th>
      <td class=${biasCell(grade)}>${grade ?? 'Données insuffisantes'}</td>
      <td>${(structure && pivotLabels(structure).join(' / ')) || missing}</td>
      <td>${success} · n = ${n}</td>
    </tr>`;
  });
  render(rows, $('trade-report-body')!);
}
