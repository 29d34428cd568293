import { journalSignedPercent, journalSignedPercentNumber } from '../../journal/formats';
import { missing } from '../../shell/formats';
import type { Lookup } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { paintRows, type TableLine, toneOf } from '../paint-rows';
import { correlationLevel } from './returns';
import type { ShownStudy } from './study';
import type { CorrelationRow } from './summary';

const weak = 0.4;
/** A smaller move is written as zero. */
const smallest = 0.00005;

function divergenceText({ divergence, r }: Partial<CorrelationRow>): string {
  if (divergence !== undefined) return divergence ? 'Divergence' : 'Mouvements cohérents';
  if (r !== undefined && Math.abs(r) < weak) return 'Corrélation trop faible';
  return 'Mouvements insuffisants / données manquantes';
}

function lineOf(label: string, row: Partial<CorrelationRow>, issue: string | undefined): TableLine {
  const { contractName, move, primaryMove, horizon, r, count, divergence } = row;
  const moved = (value: number | undefined, text: string) => ({ text, tone: toneOf(value, smallest) });
  return {
    key: label,
    tone: divergence ? 'bear' : 'neutral',
    cells: [
      contractName ? `${label} · ${contractName}` : label,
      moved(move, move === undefined ? missing : `${journalSignedPercent(move)} sur ${horizon} min`),
      moved(primaryMove, journalSignedPercent(primaryMove)),
      issue ?? correlationLevel(r).label,
      journalSignedPercentNumber(r),
      count === undefined ? missing : String(count),
      divergenceText(row),
    ],
  };
}

function statusText({ choice, report }: ShownStudy): string {
  if (!choice.enabled || !choice.selected.length) return '';
  if (!report) return 'Il faut au moins 24 rendements communs sur des bougies de 5 min clôturées.';
  const { horizon } = report.rows[0];
  return `Bougies de 5 min clôturées · jusqu’à 60 rendements communs · divergence sur ${horizon} min.`;
}

/** Connects the table of the study: what each compared contract did, and how closely it goes with the main one. */
export function createStudyTable($: Lookup): (study: ShownStudy) => void {
  const body = $<HTMLTableSectionElement>('chart-correlation-rows')!;
  const status = $('chart-correlation-study-status')!;
  return study => {
    const { choice, report, issues } = study;
    const labels = choice.enabled ? choice.selected : [];
    const rowOf = (label: string) => report?.rows.find(row => row.label === label) ?? {};
    paintRows(
      body,
      labels.map(label => lineOf(label, rowOf(label), issues.get(label))),
    );
    paintText(status, statusText(study));
  };
}
