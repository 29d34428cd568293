import type { GroupAnswer, GroupResult } from './types';

/** One result that names every account's outcome. It is read in the status line and opens no dialog. */
export function reportAccounts(answers: readonly GroupAnswer[]): GroupResult {
  const count = (outcome: string) => answers.filter(({ result }) => result.outcome === outcome).length;
  const outcome = (['unknown', 'accepted', 'refused'] as const).find(count) ?? 'unsent';
  return {
    outcome,
    text: answers.map(({ label, result }) => `${label} · ${result.text}`).join(' | '),
    partial: count('accepted') < answers.length,
    disarm: answers.some(({ result }) => result.disarm),
    reviewed: true,
  };
}
