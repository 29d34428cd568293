/** What the page asks of the clock's thread about the alarm `id`. */
export type ClockRequest =
  { id: number; start: number; repeat: boolean } | { id: number; handled: true } | { id: number; stop: true };

const timers = new Map<number, { timer: ReturnType<typeof setInterval>; waiting: boolean }>();

addEventListener('message', ({ data }: MessageEvent<ClockRequest>) => {
  const alarm = timers.get(data.id);
  if ('start' in data) {
    const started = {
      waiting: false,
      timer: setInterval(() => {
        // A page that is still busy with the last tick gets one late tick, not a burst of them.
        if (started.waiting) return;
        started.waiting = true;
        if (!data.repeat) clearInterval(started.timer);
        postMessage(data.id);
      }, data.start),
    };
    timers.set(data.id, started);
  } else if ('stop' in data) {
    clearInterval(alarm?.timer);
    timers.delete(data.id);
  } else if (alarm) alarm.waiting = false;
});
