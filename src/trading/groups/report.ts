import { after } from '../../shell/worker-clock';
import { type ActionResult, unknown } from '../action-result';
import type { GroupAnswer, GroupResult } from './types';

/** After so many ms the trader hears of the answers that there are. */
const answerPatience = 4000;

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
      // Beside the names there is no room for how long it took.
      .map(({ label, result: { text, timing = '' } }) => `${label} · ${text.replace(timing, '')}`)
      .join(' | '),
    partial: count('accepted') < answers.length,
    disarm: answers.some(({ result }) => result.disarm),
    reviewed: true,
    answers,
  };
}

/** What an account's answer is until it comes. */
export const noAnswer = unknown('Pas encore de réponse');

/** Waits for every account's answer. One that stays away keeps nobody from hearing of the others. */
export async function gatherAnswers(
  sendings: readonly { label: string; answer: Promise<ActionResult>; meanwhile?: ActionResult }[],
  progress: (text: string) => void,
): Promise<GroupAnswer[]> {
  const answers = sendings.map(({ label, meanwhile = noAnswer }) => ({ label, result: meanwhile }));
  const cancel = after(answerPatience, () => progress(reportAccounts(answers).text));
  await Promise.all(
    sendings.map(async ({ answer }, index) => {
      answers[index].result = await answer;
    }),
  );
  cancel();
  return answers;
}
