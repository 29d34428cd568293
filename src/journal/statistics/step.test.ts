/*
 * Checks the study step on a replayed quarter-hour market, and the projection that is kept from
 * its pass. Both tests share one pass, taken only after the background study has called back. The
 * first holds it against a market that also has later data; the second follows it, then a pass
 * without a projection, and reads what was kept.
 */
import { expect, test } from 'vitest';
import { testJournal, testMarket } from '../pass/market.fixture';
import type { JournalPass } from '../pass/record';
import { passForecast, retainProjection } from './projection/retained-projection';
import { streakLine } from './signal-lines';
import { createStudyStep } from './step';

const now = Date.parse('2026-03-05T10:37:20-05:00');

/** The pass of a replay after the study of its unit was completed. */
async function studied(future: boolean): Promise<JournalPass> {
  const market = testMarket(now, { replay: true, future });
  const { journal, run } = testJournal(() => market);
  await new Promise<void>(complete => {
    journal.group('study', createStudyStep(complete));
    run();
  });
  // The pass before was made while the study was pending; only another one can read the completed
  // lists.
  run();
  return journal.latest(market, now)!;
}
const replayed = studied(false);

test('the study of a replay knows nothing of what came later, and speaks of the leading unit', async () => {
  const past = await replayed;
  const { study, row, forecast, streak, trend } = past.study!;
  expect([study.key, row.key, study.cases.length > 100]).toEqual(['15m', '15m', true]);
  expect(trend!.frame).toBe('15m');
  expect(forecast!.visual.forecast).toMatchObject({ key: '15m', horizonMs: 75 * 60_000 });
  expect(forecast!.visual.forecast.asOf).toBeLessThanOrEqual(now);
  expect(streakLine(past.study!).text).toMatch(
    new RegExp(`^15 min · ${streak!.count} bougies? .+ de suite · dont la bougie en cours`),
  );
  const known = ({ study: group }: JournalPass) => JSON.stringify(group);
  // JSON leaves out functions and undefined members, so only the data of the two groups is
  // compared.
  expect(known(await studied(true))).toBe(known(past));
});

test('a projection stays while the next one is counted, for its own horizon and time only', async () => {
  const pass = await replayed;
  const retained = retainProjection();
  retained.follow(pass);
  const cue = passForecast(pass)!;
  expect(cue.visual.forecast.paths).toBeDefined();
  retained.follow({ ...pass, study: { ...pass.study!, forecast: undefined } });
  expect(retained.read('15m', now)).toBe(cue);
  // 75 minutes are five candles of 15: by then the projection has run out.
  expect([retained.read('5m', now), retained.read('15m', now + 75 * 60_000)]).toEqual([undefined, undefined]);
  retained.forget();
  expect(retained.read('15m', now)).toBeUndefined();
});
