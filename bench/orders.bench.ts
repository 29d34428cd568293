/*
 * Measures in simulated time how long a local stop takes to send its close while the trading page
 * is busy or in trouble. Each touch opens a trading world of its own, brings it into one
 * situation, moves the price to the stop and looks for the close among the broker's writes. The
 * runner only starts the work; the figures are in the printed table.
 */
import { bench } from 'vitest';
import {
  askingFilter,
  made,
  openTrading,
  pass,
  settled,
  type Trading,
} from '../src/trading/zirivez/trading.fixture';

const once = { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 };
const touches = 25;
const roundTrip = 50;

/** The benchmark runner calls its work once more to see whether it is asynchronous. */
function measure(name: string, work: () => Promise<void>): void {
  // Kept so that the second call waits for the first one's promise and doesn't repeat the work.
  let done: Promise<void> | undefined;
  bench(name, async () => await (done ??= work()), once);
}

/**
 * Not awaited: the entry has to be still under way when the print arrives.
 */
const enter = (t: Trading) => void t.chart().place(made(t.draft()));
const situations: Record<string, (t: Trading) => unknown> = {
  idle() {},
  async 'an entry waits for a read of 10 s'(t) {
    await t.setRisk({ contracts: 5 });
    t.faults.set({ answers: [{ path: '/Order/searchOpen', times: 1, delay: 10_000 }] });
    enter(t);
  },
  'an entry is on the wire for 1 s'(t) {
    t.faults.set({ answers: [{ path: '/Order/place', times: 1, delay: 1000 }] });
    enter(t);
  },
  'an entry is never answered'(t) {
    t.faults.set({ answers: [{ path: '/Order/place', times: 1, answer: 'silence' }] });
    enter(t);
  },
  async 'a question is open'(t) {
    await t.setRisk(askingFilter);
    enter(t);
  },
  'after a 429'(t) {
    t.faults.set({ answers: [{ path: '/Order/searchOpen', times: 1, status: 429 }] });
    return settled(t.chart().refresh());
  },
  'the session is renewed'(t) {
    t.page.token = t.world.tokens.issue('demo');
  },
};

/** The simulated ms from the arrival of the print to that of the close at the broker; infinite for never. */
async function stopLatency(prepare: (t: Trading) => unknown, wait: number): Promise<number> {
  const t = await openTrading({ roundTrip: () => roundTrip });
  try {
    await t.enter();
    await t.arm('SL1', 19_990);
    await prepare(t);
    await pass(wait);
    t.broker.moveTo(19_990);
    // Steps of 1 ms, so the arrival is known to the millisecond.
    while (t.page.last.price > 19_990) await pass(1);
    const touchedAt = t.world.clock.now();
    // Longer than the 10 s delay above, so a close held up by it still counts.
    await pass(15_000);
    const [close] = t.writes('closeContract');
    return (close?.time ?? Infinity) - touchedAt;
  } finally {
    t.end();
  }
}

measure(`from the print on a local stop to the close, in ms, with requests of ${roundTrip} ms`, async () => {
  const rows: Record<string, { median: number; worst: number }> = {};
  for (const [name, prepare] of Object.entries(situations)) {
    const times: number[] = [];
    // Waits of 100 to 508 ms let the print fall at different moments of the page's work.
    for (let touch = 0; touch < touches; touch++) times.push(await stopLatency(prepare, 100 + 17 * touch));
    times.sort((a, b) => a - b);
    // The 13th and the last of 25, so a single missing close already makes the worst infinite.
    rows[name] = { median: times[touches >> 1], worst: times[touches - 1] };
  }
  console.table(rows);
});
