import { journalSignedPercent, journalSignedPercentNumber } from '../../journal/formats';
import type { Bar } from '../../market-time/types';
import { counted } from '../../shell/french';
import { correlationFamily, familyLabel } from './families';
import { comparisonPerformance, correlationLevel, type PairReading, returnCorrelation } from './returns';

/** A contract that is compared with the main one. */
export interface ComparedContract {
  bars: readonly Bar[];
  /** The trader's choice, such as "MES". */
  label: string;
  family?: string;
  familyLabel?: string;
  /** The contract whose bars these are. */
  contractName?: string;
}

/** What one compared contract says. */
export interface CorrelationRow extends Omit<PairReading, 'label'> {
  /** The trader's choice; `correlationLevel` has the words for `r`. */
  label: string;
  family: string;
  familyLabel: string;
  contractName?: string;
}

/** What all compared contracts say together. */
export interface CorrelationSummary {
  direction: number;
  rows: readonly CorrelationRow[];
  text: string;
  speech: string;
}

/** The least lead of one side: two votes of equal weight against one don't reach it. */
const leastLead = 0.34;

const headings = new Map([
  [1, 'appui haussier'],
  [0, 'appui partagé ou faible'],
  [-1, 'appui baissier'],
]);

function directionOf(rows: readonly CorrelationRow[]): number {
  const voting = rows.filter(({ vote }) => vote);
  const weight = voting.reduce((sum, { r }) => sum + Math.abs(r!), 0);
  const lead = voting.reduce((sum, { vote, r }) => sum + vote * Math.abs(r!), 0) / weight;
  return Math.abs(lead) >= leastLead ? Math.sign(lead) : 0;
}

const detail = (row: CorrelationRow): string =>
  [
    row.contractName ? `${row.familyLabel} (${row.contractName})` : row.familyLabel,
    correlationLevel(row.r).label,
    `r ${journalSignedPercentNumber(row.r)}`,
    counted(row.count, 'observation'),
    row.move === undefined ? 'variation indisponible' : journalSignedPercent(row.move),
    ...(row.divergence ? ['Divergence'] : []),
  ].join(' · ');

const way = (move: number | undefined) => (move! > 0 ? 'monte' : 'baisse');

function sentence(row: CorrelationRow): string {
  const { label, contractName, r, move, primaryMove, horizon } = row;
  const name = [label, contractName && `échéance ${contractName}`, row.familyLabel.replace(' / ', ' et ')];
  const parts = [name.filter(Boolean).join(', ')];
  if (r !== undefined)
    parts.push(
      `${correlationLevel(r).label}, coefficient ${journalSignedPercentNumber(r)}, ${row.count} rendements communs de cinq minutes`,
    );
  if (move !== undefined) {
    const against =
      primaryMove === undefined
        ? ''
        : `, contre ${journalSignedPercent(primaryMove)} pour le contrat principal`;
    parts.push(`Performance ${journalSignedPercent(move)} sur ${horizon} minutes${against}`);
  }
  if (row.divergence)
    parts.push(
      `Divergence : le contrat principal ${way(primaryMove)} et ${label} ${way(move)}, contrairement à leur relation ${r! > 0 ? 'positive' : 'négative'} mesurée`,
    );
  return parts.join('. ');
}

/** Compares the main contract with the others, one of each market; nothing while none can be compared. */
export function summarizeCorrelations(
  primary: readonly Bar[],
  peers: readonly ComparedContract[],
  now: number,
  minutes: number,
): CorrelationSummary | undefined {
  const rows: CorrelationRow[] = [];
  for (const { bars, label, family = correlationFamily(label), familyLabel: name, contractName } of peers) {
    if (rows.some(row => row.family === family)) continue;
    const reading =
      returnCorrelation(primary, bars, now, minutes) ?? comparisonPerformance(primary, bars, now, minutes);
    if (reading)
      rows.push({
        ...reading,
        label,
        family,
        familyLabel: name ?? familyLabel(family) ?? label,
        contractName,
      });
  }
  if (!rows.length) return undefined;
  const direction = directionOf(rows);
  const heading = headings.get(direction);
  const { horizon } = rows[0];
  return {
    direction,
    rows,
    text: `Corrélations · ${heading} sur ${horizon} min · ${rows.map(detail).join(' | ')}`,
    speech: `Comparaison des contrats sur ${horizon} minutes, ${heading}. ${rows.map(sentence).join('. ')}.`,
  };
}
