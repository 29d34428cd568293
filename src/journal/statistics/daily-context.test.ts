/*
 * Checks which daily bars enter the daily bias and what is reported when it can't be given. One
 * run of 82 rising days is split into an archive and a live series that overlap, and the time of
 * reading decides which days had closed. The tests then damage, withhold or delay single parts of
 * that setup.
 */
import { expect, test } from 'vitest';
import { globexBounds, globexStartAfterClose } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { journalDailyContext } from './daily-context';

/** Rising futures days, over a change of the clock and several weekends. */
function days(count: number): Required<Pick<Bar, 'time' | 'endTime' | 'o' | 'h' | 'l' | 'c' | 'v'>>[] {
  let { start, end } = globexBounds(Date.UTC(2025, 1, 3, 15));
  return Array.from({ length: count }, (_, index) => {
    // Each day opens where the one before closed: day 0 goes from 20,000 to 20,020, where day 1
    // begins.
    const o = 20_000 + 20 * index;
    const bar = { time: start, endTime: end, o, h: o + 30, l: o - 10, c: o + 20, v: 1000 };
    start = globexStartAfterClose(end);
    ({ end } = globexBounds(start));
    return bar;
  });
}

const bars = days(82);
/**
 * The archive holds days 0 to 59 and the live series days 50 to 81, so ten days are in both and
 * must be counted once.
 */
const archive = bars.slice(0, 60).map(bar => ({ ...bar, firstTime: 0, lastTime: 0, observedMinutes: 1380 }));
const live = bars.slice(50);
/**
 * This is the end of day 80. Day 81 is still open then, which leaves 81 closed days, of which the
 * last 80 are used.
 */
const asOf = live[live.length - 2].endTime;

test('the archive and the live days give the bias of the last eighty that had closed', () => {
  const { bars: used, ...context } = journalDailyContext({ bars: archive }, { closed: live }, { asOf });
  expect(used).toHaveLength(80);
  expect(used[79].endTime).toBe(asOf);
  expect(context).toMatchObject({ biasDirection: 1, biasPending: false, biasCoverage: { available: 81 } });
  // A minute earlier the last of them was still forming.
  const before = journalDailyContext({ bars: archive }, { closed: live }, { asOf: asOf - 60_000 });
  expect(before.bars[79].time).toBe(live[live.length - 3].time);
});

test.each<[string, (bar: Bar) => Partial<Bar>, number]>([
  ['an intraday start', ({ time }) => ({ time: time + 6 * 3_600_000 }), 79],
  ['an early end', ({ endTime }) => ({ endTime: endTime! - 60_000 }), 79],
  ['a part missing', () => ({ partial: true }), 79],
  ['no end of its own', () => ({ endTime: undefined }), 80],
])('a day with %s', (_, change, available) => {
  // Index 15 is day 65, which the archive lacks, so no second copy can stand in for the changed
  // bar.
  const closed = live.map((bar, index) => (index === 15 ? { ...bar, ...change(bar) } : bar));
  // The last day is forming, although the list has it already.
  const source = { closed, current: live[live.length - 1] };
  // Dropping day 0 and the current day leaves 80, or 79 when the changed day is refused. The later
  // time, over eleven days on, means that day 81 is left out for being current and not for being
  // open.
  const { biasCoverage } = journalDailyContext({ bars: archive.slice(1) }, source, { asOf: asOf + 1e9 });
  expect(biasCoverage?.available).toBe(available);
});

test('what is missing is said', () => {
  // Without its last three days the live series ends at day 78, so 79 days are known, one too few.
  const source = { closed: live.slice(0, -3) };
  const few = { bars: archive };
  const error = (answer: object, options: object = {}) =>
    journalDailyContext({ ...few, ...answer }, source, { asOf, ...options }).biasError;
  expect(error({})).toBe(
    `Historique journalier insuffisant : 79/80 sessions Globex clôturées. Dernière clôture connue : ${new Date(live[28].endTime).toISOString()}.`,
  );
  // The same shortage is reported as pending while the archive is still loading.
  expect(journalDailyContext({ ...few, pending: true }, source, { asOf })).toMatchObject({
    biasPending: true,
  });
  expect(journalDailyContext({ bars: [], error: 'Archive illisible.' }, undefined, { asOf }).biasError).toBe(
    'Historique journalier insuffisant : 0/80 sessions Globex clôturées. Aucune session quotidienne valide disponible. Archive illisible.',
  );
  expect(error({}, { asOf: Number.NaN })).toBe('Date de référence requise pour le biais journalier.');
  const failing = () => {
    throw new Error('mémoire');
  };
  // Enough days are given here, so the evaluator is reached and its exception becomes the reason
  // in the message.
  const options = { asOf, evaluate: failing };
  expect(journalDailyContext(few, { closed: live }, options).biasError).toBe(
    'Calcul du biais journalier indisponible : mémoire',
  );
});
