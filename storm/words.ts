import type { AnswerFault } from '../desk/faults';

/** The numbers among the words of a line: "tp=40" and the like. */
export function options(words: readonly string[]): Record<string, number> {
  const given = words.filter(word => word.includes('=')).map(word => word.split('='));
  return Object.fromEntries(given.map(([name, value]) => [name, Number(value)]));
}

/**
 * A word for what becomes of an answer: a status, a code of the service as `code6`, `late3000`, or `silence`, `cut`,
 * `malformed`. With `done` the request is carried out all the same, unless the answer is a refusal.
 */
export function spoiledAnswer(word: string, done?: string): AnswerFault {
  const isRefusal = ['429', 'code2'].includes(word);
  const own = done && !isRefusal ? { done: true } : {};
  if (Number(word)) return { status: Number(word), ...own };
  const [, kind, value] = /^(code|late)(\d+)$/.exec(word) ?? [];
  if (kind) return kind === 'code' ? { errorCode: Number(value), ...own } : { delay: Number(value), ...own };
  return { answer: word as AnswerFault['answer'], ...own };
}
