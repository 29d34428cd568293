import type { Page } from 'playwright-core';

/** An event of Chromium's trace. `tts` and `tdur` are its thread's processor time in µs: other programs don't add to it. */
export interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  tts?: number;
  tdur?: number;
  args?: { data?: { message?: string } };
}

/** What a page's main thread did, in ms of its own processor time. */
export interface MainThread {
  perSecond: number;
  tasks: number[];
  /** The tasks that make a display frame: its scripts, style, layout and paint. */
  frames: number[];
  events: TraceEvent[];
}

const mark = 'main thread';

/** Traces the page while `work` lasts. */
export async function traceMainThread(page: Page, work: () => Promise<unknown>): Promise<MainThread> {
  const browser = page.context().browser()!;
  await browser.startTracing(page, { categories: ['toplevel', 'devtools.timeline'] });
  const stamp = () =>
    page.evaluate(mark => {
      console.timeStamp(mark);
      return performance.now();
    }, mark);
  const begin = await stamp();
  await work();
  const seconds = ((await stamp()) - begin) / 1000;
  const all: TraceEvent[] = JSON.parse(String(await browser.stopTracing())).traceEvents;

  const [first, last] = all.filter(({ args }) => args?.data?.message === mark);
  const events = all
    .filter(({ pid, tid }) => pid === first.pid && tid === first.tid)
    .filter(({ tts = 0 }) => tts >= first.tts! && tts <= last.tts!)
    .sort((a, b) => a.tts! - b.tts!);
  const tasks: { time: number; isFrame: boolean }[] = [];
  for (const { name, tdur = 0 } of events)
    if (name === 'ThreadControllerImpl::RunTask') tasks.push({ time: tdur / 1000, isFrame: false });
    else if (name === 'FireAnimationFrame' && tasks.length) tasks.at(-1)!.isFrame = true;
  return {
    perSecond: (last.tts! - first.tts!) / 1000 / seconds,
    tasks: tasks.map(({ time }) => time),
    frames: tasks.filter(({ isFrame }) => isFrame).map(({ time }) => time),
    events,
  };
}
