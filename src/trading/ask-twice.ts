import { pause } from '../shell/abortable';
import { after } from '../shell/worker-clock';

/** After this the question is repeated: a close may be waiting for it, and a lost one fails only much later. */
const patience = 3000;

/** After this the first one is given up. A browser opens few connections to a host for all windows, and a close needs one. */
const firstLimit = 5000;

/** Asks, and asks again when no answer comes. The first answer counts; a request that is no longer needed ends. */
export async function askTwice<Reply>(
  ask: (signal: AbortSignal) => Promise<Reply>,
  signal?: AbortSignal,
): Promise<Reply> {
  const answered = new AbortController();
  const first = new AbortController();
  const ends = signal ? [answered.signal, signal] : [answered.signal];
  const again = pause(patience, answered.signal).then(() => ask(AbortSignal.any(ends)));
  const cancel = after(firstLimit, () => first.abort());
  const asked = ask(AbortSignal.any([first.signal, ...ends])).catch(error => {
    if (first.signal.aborted) return again;
    throw error;
  });
  try {
    return await Promise.race([asked, again]);
  } finally {
    cancel();
    answered.abort();
  }
}
