import { guard as runGuarded } from '../src/shell/guard';

/** What a measured page notes about itself, all in ms. */
interface PageTimes {
  /** Every guarded step, by its name. */
  steps: Map<string, number[]>;
  /** Chart passes. */
  passes: number[];
  /** Display frames with a chart pass, up to the end of their layout and painting. */
  frames: number[];
  /** Tasks of 50 ms and more, which hold up whoever uses the page. */
  longTasks: number[];
  /** From a trade to the end of the frame that shows it on the chart. */
  chartDelays: number[];
  /** From a trade to its price in the page's header. */
  headerDelays: number[];
  /** When the chart first showed candles and a live price, since the page was asked for. */
  firstCandle?: number;
  /** When all features were built and the page took clicks. */
  ready?: number;
}

declare global {
  /** The notes of a measured page. */
  var pageTimes: PageTimes;
}

const times: PageTimes = {
  steps: new Map(),
  passes: [],
  frames: [],
  longTasks: [],
  chartDelays: [],
  headerDelays: [],
};
globalThis.pageTimes = times;

const drawings = 'chart draw';
const element = (id: string) => document.getElementById(id);

/** The product's guard with a stopwatch: the measured page is built with it. */
export const guard = ((name: string, run: () => unknown) => {
  const begin = performance.now();
  try {
    return runGuarded(name, run);
  } finally {
    const time = performance.now() - begin;
    const known = times.steps.get(name);
    if (known) known.push(time);
    else times.steps.set(name, [time]);
  }
}) as typeof runGuarded;

const afterFrame = new MessageChannel();
let frameBegin = 0;
let drawnTrade: number | undefined;
const lastTrade = () => globalThis.panel?.market?.last?.time;

afterFrame.port1.onmessage = () => {
  times.frames.push(performance.now() - frameBegin);
  const trade = lastTrade();
  if (trade !== undefined && trade !== drawnTrade) times.chartDelays.push(Date.now() - trade);
  drawnTrade = trade;
};

const nextFrame = globalThis.requestAnimationFrame.bind(globalThis);
globalThis.requestAnimationFrame = run =>
  nextFrame(time => {
    const before = times.steps.get(drawings)?.length;
    const begin = performance.now();
    run(time);
    if (times.steps.get(drawings)?.length === before) return;
    times.passes.push(performance.now() - begin);
    frameBegin = begin;
    afterFrame.port2.postMessage(undefined);
    const hasCandles = element('live-chart')?.getAttribute('aria-label')?.startsWith('Chandeliers');
    if (hasCandles && /\d/.test(element('price')?.textContent ?? '')) times.firstCandle ??= performance.now();
  });

new PerformanceObserver(list => {
  times.longTasks.push(...list.getEntries().map(({ duration }) => duration));
}).observe({ type: 'longtask', buffered: true });

new MutationObserver(() => {
  const trade = lastTrade();
  if (trade !== undefined) times.headerDelays.push(Date.now() - trade);
}).observe(element('price')!, { characterData: true, childList: true, subtree: true });

new MutationObserver(() => {
  if (!element('market')!.inert) times.ready ??= performance.now();
}).observe(element('market')!, { attributeFilter: ['inert'] });
