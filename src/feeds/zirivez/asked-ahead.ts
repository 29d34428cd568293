import { untilAborted } from '../../shell/abortable';
import { post } from './zirivez-rest';

type Reply = Awaited<ReturnType<typeof post>>;

interface AskedCall {
  path: string;
  body: object;
  token: string;
  answer: Promise<Reply>;
}

/** How long in ms an answer waits for whoever needs it. */
const longestWait = 10_000;

let waiting: readonly AskedCall[] = [];

const drop = (call: AskedCall) => {
  waiting = waiting.filter(other => other !== call);
};

/** Makes a call before the part of the panel is built that needs it. The answer waits for that part. */
export function askAhead(path: string, body: object, token: string): Promise<Reply> {
  const call = { path, body, token, answer: post(path, body, token) };
  waiting = [...waiting, call];
  setTimeout(drop, longestWait, call);
  // Whoever takes the answer also hears of its failure.
  call.answer.catch(() => {});
  return call.answer;
}

/** Takes the answer to the very same call of the same session when it was made ahead, else makes the call. */
export function postOrTake(
  path: string,
  body: object,
  token: string | undefined,
  signal: AbortSignal,
): Promise<Reply> {
  const text = JSON.stringify(body);
  const call = waiting.find(
    asked => asked.path === path && asked.token === token && JSON.stringify(asked.body) === text,
  );
  if (!call) return post(path, body, token, signal);
  drop(call);
  return untilAborted(call.answer, signal);
}

/** The waiting call to a path whose body has the given fields. */
export const findAsked = <Body extends object>(path: string, fields: Partial<Body>): Body | undefined =>
  waiting.find(
    ({ path: asked, body }) =>
      asked === path && Object.entries(fields).every(([name, value]) => body[name as keyof object] === value),
  )?.body as Body | undefined;
