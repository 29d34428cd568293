import type { GroupAnswer, GroupResult } from './types';

/**
 * One result that names every account's outcome. It is read in the status line and opens no dialog; a short line shows
 * only its beginning, so what has gone wrong comes first.
 */
export function reportAccounts(answers: readonly GroupAnswer[]): GroupResult {
  const count = (outcome: string) => answers.filter(({ result }) => result.outcome === outcome).length;
  const outcome = (['unknown', 'accepted', 'refused'] as const).find(count) ?? 'unsent';
  const isAccepted = ({ result }: GroupAnswer) => Number(result.outcome === 'accepted');
  return {
    outcome,
    text: answers
      .toSorted((a, b) => isAccepted(a) - isAccepted(b))
      .map(({ label, result }) => `${label} · ${result.text}`)
      .join(' | '),
    partial: count('accepted') < answers.length,
    disarm: answers.some(({ result }) => result.disarm),
    reviewed: true,
  };
}
