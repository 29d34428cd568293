import { missing } from '../../../shell/formats';
import type { BetaEstimate } from '../returns/account-beta';
import type { OpenEquity, TradeUnit } from '../types';
import { type DayRow, dayNet } from './calendar';
import { amount, elapsed, figure, geometricPercent, percent } from './formats';
import type { TradeSummary } from './summary';

/** A figure with its name. The sign of `tone` colours it. */
export type MetricTile = [label: string, value: string | number, tone?: number, note?: string];

/** A figure whose premises don't hold. */
export interface Refusal {
  ready: false;
  reason: string;
}

/** The geometric mean return of a closing, or why there is none. */
export type GeometricFigure = { ready: true; mean: number; note: string } | Refusal;

/** The account's beta, or why there is none. */
export type BetaFigure = Extract<BetaEstimate, { ready: true }> | Refusal;

/** What the tiles are made of. */
export interface TileFigures {
  summary: TradeSummary;
  days: ReadonlyMap<string, DayRow>;
  geometric: GeometricFigure;
  beta: BetaFigure;
  unit: TradeUnit;
  /** False while the history hasn't been read: no closing then doesn't mean a result of zero. */
  known: boolean;
}

function geometricTile(geometric: GeometricFigure): MetricTile {
  const label = 'Moyenne géométrique nette / clôture';
  return geometric.ready
    ? [label, geometricPercent(geometric.mean), geometric.mean, geometric.note]
    : [label, missing, undefined, geometric.reason];
}

function betaTile(beta: BetaFigure): MetricTile {
  const label = 'Bêta du compte / Nasdaq-100';
  if (!beta.ready) return [label, missing, undefined, beta.reason];
  const fit = `r ${figure(beta.correlation)} · R² ${geometricPercent(beta.rSquared)}`;
  const returns = `${beta.n} rendements de 5 min. Équité nette, réalisé + latent.`;
  return [label, figure(beta.beta), undefined, `${beta.benchmarkLabel} · ${fit} · ${returns}`];
}

function dayTiles(days: TileFigures['days'], closings: number, unit: TradeUnit): MetricTile[] {
  function leader(score: (row: DayRow) => number): [string, DayRow] | undefined {
    let found: [string, DayRow] | undefined;
    for (const day of days) if (!found || score(day[1]) > score(found[1])) found = day;
    return found;
  }
  const result = (label: string, day?: [string, DayRow]): MetricTile =>
    day ? [label, `${day[0]} · ${amount(dayNet(day[1]), unit)}`, dayNet(day[1])] : [label, missing];
  const busiest = leader(({ count }) => count);
  const worst = leader(row => -dayNet(row));
  return [
    ['Séance la plus active', busiest ? `${busiest[0]} · ${busiest[1].count} clôt.` : missing],
    ['Séances actives', days.size ? `${days.size} · ${figure(closings / days.size)} clôt. / séance` : '0'],
    result('Meilleure séance', leader(dayNet)),
    result('Pire séance', worst),
  ];
}

/** The figures of a selection of closings, in their order. */
export function metricTiles({ summary, days, geometric, beta, unit, known }: TileFigures): MetricTile[] {
  const { averageWin, averageLoss, drawdown, factor, longs } = summary;
  const n = summary.curve.length - 1;
  const result = (label: string, value?: number): MetricTile => [label, amount(value, unit), value];
  return [
    result(unit === 'usd' ? 'PnL net réalisé' : 'PnL réalisé', known ? summary.net : undefined),
    ['Taux de réussite', percent(summary.winRate)],
    ['Profit factor', factor === Infinity ? '∞' : figure(factor)],
    geometricTile(geometric),
    betaTile(beta),
    ['Drawdown réalisé max.', known ? amount(drawdown, unit) : missing, -drawdown],
    result('Gain moyen', averageWin),
    result('Perte moyenne', averageLoss),
    ['Ratio gain / perte moyens', averageWin && averageLoss ? figure(averageWin / -averageLoss) : missing],
    result('Meilleure clôture', summary.best),
    result('Pire clôture', summary.worst),
    ['Clôtures', known ? n : missing],
    ['Contrats clôturés', known ? summary.contracts : missing],
    ['Durée moyenne', elapsed(summary.averageDuration)],
    ['Durée moyenne des gains', elapsed(summary.averageWinDuration)],
    ['Durée moyenne des pertes', elapsed(summary.averageLossDuration)],
    ['Répartition Long / Short', n ? `${percent(longs / n)} / ${percent(1 - longs / n)}` : missing],
    ...dayTiles(days, n, unit),
  ];
}

/** The figures while positions were open, and what they are about. */
export interface OpenPositionReport {
  scope: string;
  tiles: MetricTile[];
}

/** The four figures of an account with its open positions. */
export function openTiles({ latent, net, open, drawdown }: OpenEquity, unit: TradeUnit): MetricTile[] {
  return [
    ['PnL latent', amount(latent, unit), latent],
    ['PnL total · réalisé et latent', amount(net, unit), net],
    ['Contrats ouverts', open ?? missing],
    ['Drawdown max. avec positions ouvertes', amount(drawdown, unit), -(drawdown ?? 0)],
  ];
}
