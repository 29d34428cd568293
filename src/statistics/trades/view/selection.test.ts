/*
 * Checks the path from a feed of replays through `replaySource` and `selectTrades` to the figures
 * and the text of the PDF. The helper `select` sets up two replays, applies a partial choice of
 * filters and returns the selection together with those filters and the open positions; `more`
 * replaces single methods of the feed.
 */
import { expect, test } from 'vitest';
import { closing } from '../closing.fixture';
import { statsReport } from '../report/content';
import { createStatsPdf } from '../report/stats-pdf';
import type { RecordedSession, ReplayFeed } from './feeds';
import { replaySource } from './replay-source';
import { selectTrades } from './selection';
import type { TradeFilters } from './source';

const none = { session: '', direction: '', from: '', to: '', period: '', hour: '', duration: '', sort: '' };
const equity = (net: number, drawdown: number) => ({
  net,
  drawdown,
  latent: 0,
  open: 0,
  unit: 'usd' as const,
});

/**
 * `created` also serves as the net of the equity, so a result shows which replay it came from.
 * Closings alternate between two days: the first falls on 3 February, the second on 4 February.
 */
function session(id: string, created: number, gross: number[], drawdown: number): RecordedSession {
  return {
    id,
    created,
    start: 0,
    contract: 'NQ',
    costs: { commission: 1, fee: 1 },
    trades: gross.map((value, n) => ({
      ...closing(n, `2025-02-0${3 + (n % 2)}T10:00`, 30),
      gross: value,
      usd: true,
    })),
    equity: equity(created, drawdown),
    startingBalance: 1000,
    capitalPolicy: 'replay-realized-capital-v1',
  };
}

function select(choice: Partial<TradeFilters>, day = '', more: Partial<ReplayFeed> = {}) {
  const reading = replaySource({
    // The later replay stands first on purpose: the expected curve comes out only if the source
    // sorts by creation.
    sessions: () => [session('b', 2, [-48], 5), session('a', 1, [1002, 202], 70)],
    running: () => undefined,
    revision: () => 0,
    storageFailed: () => false,
    load: async () => {},
    chart: async () => undefined,
    ...more,
  }).read('', '', '');
  const filters: TradeFilters = { ...none, unit: 'usd', ...choice };
  const selection = selectTrades(reading, filters, { month: '', day, page: 0 }, 0);
  return { ...selection, filters, open: reading.openPositions(filters) };
}

test('replays follow each other after their costs; a day limits the journal only', () => {
  const { summary, journal } = select({}, '2025-02-03');
  // Each closing costs 1 + 1. Replay `a` adds 1002 - 2 = 1000 and 202 - 2 = 200, then `b` adds -48
  // - 2 = -50; all three stay in the curve although one day is chosen.
  expect(summary.curve).toEqual([0, 1000, 1200, 1150]);
  expect(journal.map(({ net }) => net)).toEqual([-50, 1000]);
  // The closings are all in USD, so choosing points leaves none, and the chosen day is dropped
  // with them.
  expect(select({ unit: 'points' }, '2025-02-03')).toMatchObject({
    status: 'Aucune clôture pour cette sélection.',
    day: '',
  });
  expect(select({ from: '2025-02-04', to: '2025-02-03' }).exportable).toBe(false);
});

test('a return is on the capital that the closings filtered out have left', () => {
  // The closing of 4 February starts from 1000 + 1000 = 2000, so its return is 200 / 2000 = 0.1.
  // Without the closing that the date hides it would be 200 / 1000 = 0.2.
  expect(select({ from: '2025-02-04' }).geometric).toMatchObject({ ready: true, mean: expect.closeTo(0.1) });
});

// The recorded drawdowns are 70 for `a` and 5 for `b`, and the running replay has 8. With `b`
// chosen the larger of 5 and 8 counts; with `a` chosen the running `b` is left out, so the net is
// that of `a`.
test.each([
  ['', undefined, 2, 70],
  ['', 'b', 9, 70],
  ['b', 'b', 9, 8],
  ['a', 'b', 1, 70],
])('open positions of the replay "%s" while %s runs', (chosen, id, net, drawdown) => {
  const running = () => (id ? { id, equity: equity(9, 8) } : undefined);
  const { tiles } = select({ session: chosen, direction: '-1' }, '', { running }).open;
  // The third entry of a tile is its tone, which is the net as it stands and the drawdown with its
  // sign turned.
  expect([tiles[1][2], tiles[3][2]]).toEqual([net, -drawdown]);
});

test('the PDF has the closings of all pages, and a long method stays above the footer', () => {
  const selection = select({}, '', { sessions: () => [session('a', 1, Array(25).fill(3), 0)] });
  // Nine long paragraphs with numbered endings: finding `fin8` proves that the last one was
  // written out to its end.
  const method = Array.from({ length: 9 }, (_, n) => `${'mot '.repeat(120)}fin${n}`);
  const setting = { title: 'Replay Stat', today: '', filters: selection.filters, label: () => '', method };
  const text = new TextDecoder().decode(createStatsPdf(statsReport(selection, setting)));
  expect(text).toContain('fin8');
  expect(text).toContain('25 \\340 25 sur 25');
  // In a PDF the last operand of `Tm` is the height above the bottom of the page. Of all texts
  // lower than 45, only those of the footer may remain.
  const low = [...text.matchAll(/ (\S+) Tm \((.*)\) Tj/g)].filter(([, y]) => Number(y) < 45);
  expect(low.filter(([, , words]) => !/^(Quorvantelis|Page )/.test(words))).toEqual([]);
});
