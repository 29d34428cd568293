import type { SessionBias } from '../../feeds/types';
import type { ChartChoice, JournalRow } from '../../journal/types';
import { number } from '../../shell/formats';

/** What the journal read in the past occurrences of a session. */
export type SessionAnalysis = Partial<
  Pick<JournalRow, 'bar' | 'direction' | 'strength' | 'biasVotes' | 'volumeRatio' | 'rangeRatio'>
>;

function biasLabel({ direction, strength }: SessionAnalysis, partial: boolean): string {
  if (direction === undefined) return 'Historique insuffisant';
  const grade = strength === 'forte' ? 'fort' : strength === 'normale' ? 'modéré' : 'faible';
  const label = direction ? `${direction > 0 ? 'Haussier' : 'Baissier'} ${grade}` : 'Range / biais partagé';
  return partial ? `${label} · provisoire` : label;
}

/**
 * Puts an analysis of a session into words; nothing without a bar. `reasons` are the journal's arguments for it,
 * `closed` counts the past occurrences, `partial` tells that the shown one is running or incomplete.
 */
export function sessionTechnicalBias(
  analysis: SessionAnalysis,
  reasons: readonly Pick<ChartChoice, 'direction' | 'text'>[],
  closed: number,
  partial: boolean,
  weights: Readonly<Record<string, number>>,
): SessionBias | undefined {
  if (!analysis.bar) return undefined;
  const { biasVotes = {}, volumeRatio, rangeRatio } = analysis;
  const votes = Object.entries(biasVotes).flatMap(([key, vote]) => (weights[key] > 0 ? [vote] : []));
  const count = (side: number) => votes.filter(vote => vote === side).length;
  const activity = [
    Number.isFinite(volumeRatio) && `Volume ${number(volumeRatio)}×`,
    Number.isFinite(rangeRatio) && `Volatilité ${number(rangeRatio)}×`,
  ].filter(Boolean);
  return {
    direction: analysis.direction,
    bias: biasLabel(analysis, partial),
    reasoning: `${count(1)} haussier(s) · ${count(-1)} baissier(s) · ${count(0)} neutre(s)`,
    details: [
      `Historique de cette plage horaire · ${closed} séance(s) clôturée(s)`,
      ...reasons.map(
        ({ direction = 0, text = '' }) => `${direction > 0 ? '↑' : direction < 0 ? '↓' : '–'} ${text}`,
      ),
      activity.join(' · '),
    ]
      .filter(Boolean)
      .join('\n'),
  };
}
