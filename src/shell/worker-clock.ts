import type { ClockRequest } from './worker-clock-thread';

interface Alarm {
  ms: number;
  repeat: boolean;
  run: () => void;
  /** The page's own timer, where there is no worker. */
  timer?: ReturnType<typeof setInterval>;
}

const alarms = new Map<number, Alarm>();
let lastId = 0;
/** Started by the first alarm; null where the page cannot have one. */
let thread: Worker | null | undefined;

function send(request: ClockRequest): void {
  thread?.postMessage(request);
}

function ring(id: number): void {
  const alarm = alarms.get(id);
  if (!alarm) return;
  if (!alarm.repeat) stop(id);
  try {
    alarm.run();
  } finally {
    send({ id, handled: true });
  }
}

function stop(id: number): void {
  const alarm = alarms.get(id);
  if (!alarm) return;
  clearInterval(alarm.timer);
  alarms.delete(id);
  send({ id, stop: true });
}

function startThread(): Worker | null {
  if (typeof Worker === 'undefined') return null;
  try {
    const started = new Worker(new URL('./worker-clock-thread.ts', import.meta.url), { type: 'module' });
    started.onmessage = ({ data }: MessageEvent<number>) => ring(data);
    started.onerror = () => {
      started.terminate();
      thread = null;
      for (const [id, alarm] of alarms) start(id, alarm);
    };
    return started;
  } catch {
    return null;
  }
}

function start(id: number, alarm: Alarm): void {
  if (thread === undefined) thread = startThread();
  if (thread) send({ id, start: alarm.ms, repeat: alarm.repeat });
  else alarm.timer = setInterval(() => ring(id), alarm.ms);
}

function add(alarm: Alarm): () => void {
  const id = ++lastId;
  alarms.set(id, alarm);
  start(id, alarm);
  return () => stop(id);
}

/**
 * Runs something every `ms` milliseconds, also while the page is hidden, when browsers slow down its own timers.
 * Returns what stops it.
 */
export function every(ms: number, run: () => void): () => void {
  return add({ ms, repeat: true, run });
}

/** Runs something once after `ms` milliseconds, also while the page is hidden. Returns what cancels it. */
export function after(ms: number, run: () => void): () => void {
  return add({ ms, repeat: false, run });
}
