/*
 * Turns a sector model into what the trader reads: one summary paragraph in French and one table
 * line for each sector. The render function checks that the section is open, then hands the
 * summary text and the lines to the shared painters. The order of the sectors in the model carries
 * through unchanged, since it gives both the place numbers and the best and worst names.
 */
import { paintText } from '../../shell/paint';
import { amount, shortTime, signedAmount, withUnit } from '../formats';
import { paintRows, type TableLine, toneOf } from '../paint-rows';
import { leadPoints, type SectorItem, type SectorModel, type SectorRow } from './performance';

const signedPercent = (value: number | undefined) => withUnit(value, signedAmount);
const signedPoints = (value: number | undefined) => withUnit(value, signedAmount, ' pt de %');
/**
 * Takes a fraction, not a percentage: 0.8 is formatted as 80.
 */
const shareText = (part: number) => `${amount(part * 100)} %`;

const listOf = (items: readonly SectorItem[]) =>
  items.map(({ symbol, change }) => `${symbol} ${signedPercent(change)}`).join(', ') || 'aucun';

/**
 * Tone compares the sector's lead with leadPoints, but only when the row is comparable; otherwise
 * it stays neutral, whatever the figures say.
 */
function lineOf(row: SectorRow, place: number): TableLine {
  return {
    key: row.sector,
    tone: row.comparable ? toneOf(row.relative, leadPoints) : 'neutral',
    title: `Moteurs : ${listOf(row.leaders)} · Freins : ${listOf(row.laggards)}`,
    cells: [
      String(place + 1),
      row.sector,
      signedPercent(row.performance),
      signedPoints(row.relative),
      signedPoints(row.contribution),
      `${amount(row.weight)} %`,
      `${row.covered}/${row.rows.length} · ${shareText(row.coverage)}`,
      `${row.advancing} / ${row.declining}`,
      row.label,
    ],
  };
}

function summaryOf(model: SectorModel, periodLabel: string): string {
  const { benchmark, asOf, sectors } = model;
  const comparable = sectors.filter(row => row.comparable);
  // Nothing is sorted here, so the model must list its sectors best first. With one comparable
  // sector both names are the same row and the trailing sentence is dropped; with none, the
  // provisional notice appears instead.
  const best = comparable[0];
  const worst = comparable.at(-1);
  const nameOf = ({ sector, performance }: SectorRow) => `${sector} (${signedPercent(performance)}).`;
  // Parts that do not apply are false or undefined, and the filter removes them before joining.
  return [
    `Horizon ${periodLabel} · ${model.classified}/${model.total} titres classés (${shareText(model.classificationCoverage)} du poids).`,
    benchmark === undefined
      ? 'Aucune performance comparable pour cet horizon.'
      : `NDX reconstitué ${signedPercent(benchmark)} sur ${shareText(model.benchmarkCoverage)} du poids couvert.`,
    asOf !== undefined && `Instantané ${shortTime(asOf)} NY${model.stale ? ' · ancien, pas en direct' : ''}.`,
    best
      ? `En tête : ${nameOf(best)}`
      : 'Classement provisoire tant que la couverture est inférieure à 80 %.',
    worst && worst !== best && `En retrait : ${nameOf(worst)}`,
    'Comparaison sur le même horizon ; le NDX reconstitué est une estimation sur les cotations reçues.',
  ]
    .filter(Boolean)
    .join(' ');
}

/** Shows how the sectors do, while their part of the view is open. */
export function renderSectorPerformance(
  root: HTMLDetailsElement,
  summary: HTMLElement,
  table: HTMLTableSectionElement,
  model: SectorModel,
  periodLabel: string,
): void {
  if (!root.open) return;
  paintText(summary, summaryOf(model, periodLabel));
  paintRows(table, model.sectors.map(lineOf));
}
