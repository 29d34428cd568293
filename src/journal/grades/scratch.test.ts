/*
 * Drives the trade and grades steps through 250 moments of a simulated market, and prints how long
 * they take and which outcomes occur how often. Each moment is run several times with short real
 * pauses between, then its card states, verdict and call are tallied as text. It compares no
 * results, so it fails only on an error or when the time limit is exceeded.
 */
import { it, vi } from 'vitest';
import { testJournal, testMarket } from '../pass/test-market';
import type { JournalReaders } from '../readers';
import { createStudyStep } from '../statistics/step';
import { createTradeStep } from '../trade/step';
import { createGradesStep } from './step';

it('runs', async () => {
  const start = Date.parse('2026-03-05T10:00-05:00');
  let state = testMarket(start);
  const readers: JournalReaders = {
    sizingAccounts: () => [
      {
        key: 'A1',
        label: 'Compte A1',
        equity: 150_000,
        cushion: 9000,
        availableMargin: 90_000,
        marginPerContract: 2000,
        existingQuantity: 0,
        existingRisk: 0,
        eligible: true,
      },
    ],
    sizeTrade: () => ({ suggested: 2, key: 'A1' }),
    probabilityPolicy: () => ({
      minimum: 5,
      mode: 'explore',
      edge: 0,
      commission: 1,
      slippage: 1,
      strict: false,
    }),
  };
  const { journal, run } = testJournal(() => state, readers);
  // This demand makes the grades step compare both sides, with added units and durations, instead
  // of grading only for a call.
  journal.demand('predictions', () => true);
  journal.group(
    'study',
    createStudyStep(() => {}),
  );
  const step = createTradeStep({ readers, targets: () => ({}), refresh() {} });
  const grades = createGradesStep({
    readers,
    analyze: journal.analyze,
    consensusUnits: () => ['5s', '1m', 'tick', '2h'],
    refresh() {},
  });
  let t1: number[] = [];
  let t2: number[] = [];
  journal.group('trade', pass => {
    const t = performance.now();
    const r = step.read(pass);
    t1.push(performance.now() - t);
    return r;
  });
  journal.group('grades', pass => {
    const t = performance.now();
    const r = grades(pass);
    t2.push(performance.now() - t);
    return r;
  });
  // Only Date is faked: setTimeout and performance.now stay real, so the pauses below do pass and
  // the timings mean something.
  vi.useFakeTimers({ toFake: ['Date'] });
  const messages = new Map<string, number>();
  // Runs of digits, commas and dots shrink to one sign, so texts that differ only in a price such
  // as 21,800.25 or 21,795.5 share a count.
  const add = (m: string) =>
    messages.set(m.replace(/[\d   ,.]+/g, '#'), (messages.get(m.replace(/[\d   ,.]+/g, '#')) ?? 0) + 1);
  for (let i = 0; i < 250; i++) {
    // Moments lie seven minutes apart, 1.5 seconds past the minute; the last is 249 × 7 = 1743
    // minutes after the start, so the series runs through a night.
    const now = start + i * 60_000 * 7 + 1500;
    vi.setSystemTime(now);
    state = testMarket(now);
    run();
    await new Promise(r => setTimeout(r, 15));
    run();
    await new Promise(r => setTimeout(r, 5));
    // Emptied after the warm-up runs, so that index 1 below is the second reading taken since.
    t1 = [];
    t2 = [];
    run();
    run();
    const { trade, grades: g, bias } = journal.latest(state, now)!;
    if (i % 50 === 0) console.log(i, 'trade', t1[1], 'grades', t2[1], g?.summary?.accessibleLabel);
    for (const c of g?.summary?.cards ?? [])
      add(`card ${c.available ? `avail ${c.grade} ${c.entryIssue}` : c.status}`);
    add(`verdict ${g?.summary?.consensus.label} ${g?.summary?.consensus.orderLabel}`);
    add(
      `call ${trade?.decision?.side} dir ${bias.plan.direction} range ${trade?.decision?.rangeTrade} -> ${g?.decision?.side} ${g?.message}`,
    );
  }
  console.log(
    [...messages]
      .sort((a, b) => b[1] - a[1])
      .map(([m, c]) => `${c} ${m}`)
      .join('\n'),
  );
}, 180_000);
