import { playClock } from '../page/clock';
import type { ThreadOrder } from './threads';

/** Starts a worker's own script in the played moment, and loses no request meanwhile. */
async function start({ script, clock, after }: ThreadOrder): Promise<void> {
  const held: unknown[] = [];
  const hold = (event: MessageEvent) => {
    held.push(event.data);
    event.stopImmediatePropagation();
  };
  addEventListener('message', hold);
  playClock(clock);
  if (after) await navigator.locks.request(after, () => {});
  await import(/* @vite-ignore */ script);
  removeEventListener('message', hold);
  for (const data of held) dispatchEvent(new MessageEvent('message', { data }));
}

start(JSON.parse(new URLSearchParams(location.search).get('order')!)).catch(reportError);
