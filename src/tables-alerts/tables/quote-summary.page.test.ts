/*
 * Builds the real cards in the page's own markup, draws them from two handmade bars and checks
 * what a trader would read or click. Each test starts from a fresh document, fresh cards and
 * cleared call counts, so clicks counted in one test don't leak into another. Expected figures go
 * through the same formatters as the cards, which keeps the checks free of locale details.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { sessions } from '../../market-time/time/named-sessions';
import type { Bar } from '../../market-time/types';
import { number, pct, ratio } from '../../shell/formats';
import markup from './dom.html?raw';
import { buildQuoteSummary, buildSessionSummary, drawQuoteSummary, type QuoteCards } from './quote-summary';

/**
 * Months count from zero in Date.UTC, so this is 15:30 UTC on 6 March 2026.
 */
const time = Date.UTC(2026, 2, 6, 15, 30);
/**
 * Against the past bar, the volume is 300 / 100 = 3 times as large; the close stands at 3 of the 4
 * points from low to high, or 75 %.
 */
const current: Bar = { time, o: 100, h: 104, l: 100, c: 103, v: 300 };
const past: Bar = { time: time - 1, o: 100, h: 102, l: 100, c: 101, v: 100 };
const calls = { showStructure: vi.fn(), selectHorizon: vi.fn(), openTwoDayChart: vi.fn() };
let cards: QuoteCards<string>;

beforeEach(() => {
  // The content of a template isn't part of the document tree, so a lookup by id would miss the
  // containers that the cards are appended to. Dropping the tags puts that content in the page.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  vi.clearAllMocks();
  cards = buildQuoteSummary(calls);
});

test('a card opens its horizon from anywhere but its other buttons', () => {
  // This click bubbles up to the row, the next one has a listener of its own. Two calls in all
  // show that the row doesn't answer for the button a second time.
  cards.get('5m')!.change.click();
  cards.get('5m')!.horizon.click();
  expect(calls.selectHorizon.mock.calls).toEqual([['5m'], ['5m']]);
  cards.get('5m')!.row.querySelector<HTMLElement>('.structure-button')!.click();
  expect(calls.showStructure).toHaveBeenCalledExactlyOnceWith('5m');
  cards.get('last-48h')!.range.click();
  expect(calls.openTwoDayChart).toHaveBeenCalledOnce();
  expect(calls.selectHorizon).toHaveBeenCalledTimes(2);
});

// The extra fields of `source` are spread last, so a case can add a minimum or mark the window as
// partial.
test('ratios need enough whole windows, and stand out from the limit on', () => {
  const ratios = (source: object, ratioThreshold = 3) => {
    const sources = new Map([['last-24h', { current, closed: [past, past], ...source }]]);
    drawQuoteSummary(cards, sources, new Map(), { ratioThreshold });
    const { volumeRatio, activity } = cards.get('last-24h')!;
    return [volumeRatio.textContent, volumeRatio.className, activity.title];
  };
  const known = 'Ratios calculés sur 2 bougies ou fenêtres comparables terminées.';
  const unknown = 'Historique comparable insuffisant pour les ratios.';
  expect(ratios({ baselineMinimum: 2 })).toEqual([`Ratio volume ${ratio(3)}`, 'quote-ratio-high', known]);
  // The limit is inclusive: a ratio of 3 is marked at 3, no longer at 3.01.
  expect(ratios({ baselineMinimum: 2 }, 3.01)[1]).toBe('');
  expect(ratios({})).toEqual(['Ratio volume —', '', unknown]);
  // Two bars would be enough here, but an incomplete window is not compared at all.
  expect(ratios({ baselineMinimum: 2, partial: true })).toEqual(['Ratio volume —', '', unknown]);
  expect(cards.get('last-24h')!.partial.hidden).toBe(false);
});

test('a card tells what the journal thinks of its horizon', () => {
  const units = [1, -1, 0, undefined].map((direction, i) => ({ label: `U${i}`, direction }));
  const plan = (extra: object) => {
    const plans = new Map([['5m', { label: 'Haussier fort', direction: 1, selected: true, ...extra }]]);
    drawQuoteSummary(cards, new Map(), plans);
    const { bias, consensus, horizon } = cards.get('5m')!;
    return [bias.className, consensus.textContent, consensus.title, horizon.getAttribute('aria-pressed')];
  };
  const votes = 'U0 ↑ · U1 ↓ · U2 neutre · U3 —';
  expect(plan({ consensus: { units, available: 3 } })).toEqual([
    'quote-bias bull',
    '3/4 unités',
    votes,
    'true',
  ]);
  // With `aligned`, the count is out of the 3 units that have a vote, no longer out of all 4.
  expect(plan({ consensus: { units, available: 3, aligned: 2 } })[1]).toBe('2/3 alignées');
  expect(plan({ context: 'Contre-tendance', direction: undefined }).slice(0, 3)).toEqual([
    'quote-bias',
    'Contre-tendance',
    '',
  ]);
});

test('a session without its first minute keeps its width, and drawn again writes nothing', () => {
  const summary = buildSessionSummary(
    sessions,
    () => {},
    () => {},
  );
  // Without an open there is no change to tell, but the width needs just the high and the low: 104
  // − 100 = 4.
  const source = { current: { ...current, o: Number.NaN }, closed: [], session: true };
  const draw = () => drawQuoteSummary(summary, new Map([[0, source]]), new Map());
  draw();
  const { range, change, openTick, mini, bias } = summary.get(0)!;
  expect([range.textContent, change.textContent]).toEqual([`H–L ${number(4)} pts · —`, 'Var. —']);
  expect([openTick.hidden, mini.candle.hidden, bias.disabled]).toEqual([true, true, false]);
  const sources = new Map([['5m', { current, closed: [past] }]]);
  drawQuoteSummary(cards, sources, new Map());
  expect(cards.get('5m')!.mini.candle.title).toContain(` · Clôture à ${pct(75)} du range`);

  // Observing starts after a first drawing of both views, so a record can come just from writing
  // again what is already there. The records are taken by hand, before the callback would run.
  const observer = new MutationObserver(() => {});
  observer.observe(document.body, { subtree: true, childList: true, characterData: true, attributes: true });
  draw();
  drawQuoteSummary(cards, sources, new Map());
  expect(observer.takeRecords().map(record => record.attributeName ?? record.type)).toEqual([]);
  observer.disconnect();
});
