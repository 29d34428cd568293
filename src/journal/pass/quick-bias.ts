import type { BiasListEntry } from '../../tables-alerts/technical/technical-views';
import { biasStatements } from '../arguments/bias-statements';
import { journalArguments } from '../arguments/journal-arguments';
import { textTone } from '../arguments/tones';
import type { JournalRow } from '../types';
import { realtimeStrength } from '../words';
import type { JournalPass } from './record';

/** The quick bias of a unit for the list under the indicators. */
export type QuickBiasEntry = BiasListEntry & { tone: string };

/** The technical factor that says how much a statement weighs. */
const factors: Partial<Record<string, string>> = {
  structure: 'structure',
  regression: 'regression',
  averages: 'sma',
  vwap: 'vwap',
};

function biasText({ direction, strength }: JournalRow): string {
  if (direction === undefined) return 'Historique insuffisant';
  if (!direction) return 'Neutre / range';
  return `${direction > 0 ? 'Haussier' : 'Baissier'} ${realtimeStrength(strength ?? 'normale')}`;
}

/** The heaviest statement in the direction of a unit; where it stands in its range comes first. */
function leadText(row: JournalRow, technical: Readonly<Record<string, number>>): string {
  const weightOf = (key: string) => (key === 'range' ? Infinity : (technical[factors[key] ?? ''] ?? 0));
  const [lead] = biasStatements(row)
    .filter(({ direction }) => direction === row.direction)
    .toSorted((a, b) => weightOf(b.key) - weightOf(a.key));
  return lead?.text ?? '';
}

/** The quick bias of some units in a pass. */
export function quickBiasEntries(
  { units, market }: JournalPass,
  frames: readonly { key: string; label: string }[],
): readonly QuickBiasEntry[] {
  return frames.map(({ key, label }) => {
    const row = units.chartRow(key);
    return {
      key,
      scope: label,
      bias: biasText(row),
      source: leadText(row, market.settings.technical),
      tone: textTone(row.direction, row.strength),
      details: journalArguments(row)
        .map(({ text }) => text)
        .join('\n'),
    };
  });
}
