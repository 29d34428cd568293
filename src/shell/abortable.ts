import { after } from './worker-clock';

/** The value of some work, or the signal's reason as soon as it fires; the work left behind is nobody's any more. */
export function untilAborted<Value>(work: Promise<Value>, signal: AbortSignal): Promise<Value> {
  return new Promise((resolve, reject) => {
    const leave = () => reject(signal.reason);
    if (signal.aborted) leave();
    else signal.addEventListener('abort', leave, { once: true });
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', leave));
  });
}

/** Waits some milliseconds, also in a hidden page; a signal ends the wait with its reason. */
export async function pause(ms: number, signal?: AbortSignal): Promise<void> {
  signal?.throwIfAborted();
  if (!(ms > 0)) return;
  let cancel = () => {};
  const over = new Promise<void>(resolve => {
    cancel = after(ms, resolve);
  });
  try {
    await (signal ? untilAborted(over, signal) : over);
  } finally {
    cancel();
  }
}
