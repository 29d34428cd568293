/*
 * Checks the options analysis from the reply to its effect on the bias. `chain` builds a reply
 * that the analysis fully accepts, and the tests spoil one thing at a time to see which rule
 * answers. The settings and the match between reply and question are checked on plain objects. The
 * last test drives the polling with a fake clock and answers its questions by hand, so there the
 * order of the steps is part of what is tested.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { JournalPlan } from '../../journal/types';
import { analyzeOptions } from './analysis';
import { applyOptionsBias } from './bias';
import { createOptionsChain, isAskedChain } from './chain';
import { changeOptionsSettings, readOptionsSettings } from './settings';
import type { OptionContract, OptionsSnapshot } from './types';

/**
 * An hour inside the session. The other times in these tests are counted from it, so quotes are
 * stale only where a test makes them so.
 */
const thursday = Date.parse('2026-03-05T10:00-05:00');

/**
 * Three strikes around a price of 20,000, with the same quote on all six legs. The bid of 99 and
 * ask of 101 give a middle of 100 and a spread of 2 %.
 */
function chain({ calls = 3000, puts = 1000, now = thursday, leg = {} as OptionContract } = {}) {
  // `leg` comes last to override the quote, but the volume is set later, in the rows, so `calls`
  // and `puts` decide that.
  const quote = { bid: 99, ask: 101, bidTime: now, askTime: now, volumeTime: now, mode: 1, oi: 50, ...leg };
  return {
    schema: 2,
    provider: 'IBKR',
    securityType: 'FOP',
    exchange: 'CME',
    symbol: 'NQ',
    multiplier: '20',
    underlying: { securityType: 'FUT' },
    connected: true,
    received: now,
    requestedStrikes: 3,
    selectedExpiry: '20260320',
    expiries: [],
    spot: { last: 20_000, lastTime: now, mode: 1 },
    rows: [19_975, 20_000, 20_025].map(strike => ({
      strike,
      call: { ...quote, volume: calls },
      put: { ...quote, volume: puts },
    })),
  } satisfies OptionsSnapshot;
}

// Runs after a failed test too, so that a fake clock doesn't leak into the next one.
afterEach(() => void vi.useRealTimers());

test('a sound chain weighs fully, less near or far from its expiry, and only on NQ and MNQ', () => {
  // With the default volumes the ratio is 1000 / 3000, shown as 0,33; equal open interest on both
  // sides gives 1.
  expect(analyzeOptions(chain(), {}, thursday).text).toBe(
    'Options NQ · activité calls dominante · PCR volume 0,33 · PCR OI 1 · poids effectif 3,00 % (max. 3,00 %)',
  );
  // Asks for 12, above the greatest weight of 10, so the figures below also show the cap.
  const weight = (selectedExpiry: string, chart = 'MNQZ5') =>
    analyzeOptions({ ...chain(), selectedExpiry }, { weight: 12 }, thursday, chart).effectiveWeight;
  // Expiries 0, 7, 8 and 61 days away keep 35 %, 80 %, 100 % and 50 % of that 10.
  expect(['20260305', '20260312', '20260313', '20260505'].map(expiry => weight(expiry))).toEqual([
    3.5, 8, 10, 5,
  ]);
  expect(['NQ1!', 'nq', 'ES'].map(chart => weight('20260320', chart))).toEqual([10, 10, 0]);
  // Three sound pairs for one requested strike must not lift the weight above its maximum of 3.
  expect(analyzeOptions({ ...chain(), requestedStrikes: 1 }, {}, thursday).effectiveWeight).toBe(3);
});

const pause = Date.parse('2026-03-05T16:20-05:00');
// The expected list holds a single reason, so a change must break one rule and no other. Two
// strikes are therefore tested with two requested, which keeps the coverage at 100 %, while three
// of five give 60 %, under the 70 % limit. For the volume, (20 + 10) × 3 makes 90 contracts. The
// third entry, where given, replaces the clock; the reply for the pause is stamped with the same
// time, so its quotes aren't stale.
test.each<[string, OptionsSnapshot, number?]>([
  ['Relais IBKR déconnecté', { connected: false }],
  ['Hors séance Globex ou en pause CME', chain({ now: pause }), pause],
  ['Options futures CME NQ/MNQ requises', { multiplier: 2 }],
  [
    'Sous-jacent non coté en temps réel récent',
    { spot: { last: 20_000, lastTime: thursday - 60_001, mode: 1 } },
  ],
  [
    'Moins de 3 strikes avec calls/puts et cotations fiables',
    { rows: chain().rows.slice(1), requestedStrikes: 2 },
  ],
  ['Couverture fiable inférieure à 70 %', { requestedStrikes: 5 }],
  ['Moins de 100 contrats pondérés dans l’échantillon', chain({ calls: 20, puts: 10 })],
  ['Échéance absente ou expirée', { selectedExpiry: '20260304' }],
])('the options weigh nothing: %s', (reason, change, now = thursday) => {
  const analysis = analyzeOptions({ ...chain(), ...change }, {}, now);
  expect(analysis).toMatchObject({ reasons: [reason], effectiveWeight: 0 });
});

// The fault lands on all six legs, so no pair is left. A bid of 60 against an ask of 101 is a
// spread of 41 on a middle of 80.5, about 51 %; the last case has a volume from the day before.
test.each<OptionContract>([
  { mode: 3 },
  { bid: 60 },
  { delta: 0.95 },
  { askTime: thursday - 120_001 },
  { volumeTime: Date.parse('2026-03-04T16:00-05:00') },
])('a leg with %o is not relied on', leg => {
  expect(analyzeOptions(chain({ leg }), {}, thursday).eligible).toBe(0);
});

test('the options never turn a bias round, and take one grade at most', () => {
  for (const direction of [1, -1, 0, undefined])
    for (const strength of ['weak', 'normal', 'strong'] as const)
      for (const [calls, puts] of [
        [5000, 0],
        [0, 5000],
      ]) {
        const analysis = analyzeOptions(chain({ calls, puts }), { weight: 10 }, thursday);
        const plan = applyOptionsBias({ direction, strength, label: 'avant' } as JournalPlan, analysis);
        // The grade drops only from strong, and only when the options point the other way; the
        // direction itself must stay as it was.
        const falls = strength === 'strong' && direction === -analysis.direction;
        expect(plan).toMatchObject({ direction, strength: falls ? 'normal' : strength });
        expect(plan.label).toMatch(falls ? /^(Haussier|Baissier) modéré$/ : 'avant');
        if (falls) expect(Math.abs(plan.optionsContext!.contribution)).toBeCloseTo(9.15);
        // Applies the analysis to a plan that already carries it: the confirmation must be
        // replaced, not listed twice.
        expect(applyOptionsBias(plan, analysis).marketConfirmation!.items).toHaveLength(1);
      }
});

test('only the chain that was asked for is taken, and a new underlying forgets month and expiry', () => {
  const settings = readOptionsSettings({});
  // In turn: the untouched reply, another symbol, a month where the settings leave it empty, and a
  // reply without its time of receipt.
  const changes = [{}, { symbol: 'MNQ', multiplier: 2 }, { futureMonth: '202606' }, { received: undefined }];
  const taken = changes.map(change => isAskedChain({ ...chain(), ...change }, settings));
  expect(taken).toEqual([true, false, false, false]);
  const chosen = { ...settings, futureMonth: '202606', expiry: '20260619' };
  expect(changeOptionsSettings(chosen, { ...chosen, symbol: 'MNQ' })).toEqual({ ...settings, symbol: 'MNQ' });
});

test('the bias gets only a fresh reply to the present question', async () => {
  vi.useFakeTimers({ now: thursday });
  const asked: { reset: boolean; answer(reply: OptionsSnapshot): void; fail(error: Error): void }[] = [];
  const options = createOptionsChain({
    // Keeps the two ends of the promise, so that the test chooses when, and in what order, the
    // questions are answered.
    read: (_, reset) => new Promise((answer, fail) => asked.push({ reset, answer, fail })),
    isOpen: () => false,
    needed: () => true,
    changed() {},
  });
  options.restart();
  options.recentre();
  // The second question has already replaced this one, so its sound answer must not count.
  asked[0].answer(chain());
  asked[1].fail(new Error('Panne.'));
  await vi.advanceTimersByTimeAsync(3000);
  // The late answer was dropped and the present question failed, so there is nothing to read,
  // though a third question is now open.
  expect(options.read(Date.now(), 'MNQ')).toBeUndefined();
  asked[2].answer(chain());
  await vi.advanceTimersByTimeAsync(15_000);
  expect(options.read(Date.now(), 'MNQ')?.effectiveWeight).toBe(3);
  // The reply still counts 15 s after it was given, and no longer one millisecond later.
  expect(options.read(Date.now() + 1, 'MNQ')).toBeUndefined();
  options.restart(readOptionsSettings({ enabled: false }));
  await vi.advanceTimersByTimeAsync(10_000);
  // The third question repeats the reset, since the one that carried it failed; after an answer
  // the fourth asks without it.
  expect(asked.map(({ reset }) => reset)).toEqual([false, true, true, false]);
  options.stop();
});
