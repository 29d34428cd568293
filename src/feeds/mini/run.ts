import { miniChartFinvizInterval, pollFinviz } from './fallback/poll';
import { archivePause, pollStockArchives } from './relay/archives';
import { pollIB } from './relay/poll';
import type { MiniRun } from './state';

/** Repeats a step, which tells the pause after it, until the run ends. A hidden page may slow it down: nobody looks. */
function repeat(signal: AbortSignal, step: () => Promise<number>): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  async function next(): Promise<void> {
    const pause = await step();
    if (!signal.aborted) timer = setTimeout(next, Math.max(0, pause));
  }
  signal.addEventListener('abort', () => clearTimeout(timer));
  void next();
}

/** Sets the pollers of a run going; they end with its signal. */
export function startPollers(run: MiniRun): void {
  const { signal } = run.loop;
  let archivesStarted = false;

  function startStockArchives(): void {
    if (archivesStarted) return;
    archivesStarted = true;
    repeat(signal, () => pollStockArchives(run).then(() => archivePause));
  }

  if (run.useIB)
    repeat(signal, async () => {
      const started = Date.now();
      const delay = await pollIB(run, { startStockArchives, wakeFallback: () => pollFinviz(run) });
      return Math.min(delay, started + delay - Date.now());
    });
  repeat(signal, async () => {
    pollFinviz(run);
    return miniChartFinvizInterval;
  });
}
