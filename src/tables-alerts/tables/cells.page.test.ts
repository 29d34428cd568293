/*
 * Checks what the cell helpers and the element lookup leave in the page: texts, classes, styles
 * and visibility. The tests build their elements in one shared body, which is emptied before each
 * of them. Expected clock times are in New York time, while the instants are given in UTC.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Bar } from '../../market-time/types';
import { number, pct } from '../../shell/formats';
import { $, setOrderBookDocument, setToolDocument } from '../../shell/lookup';
import {
  appendLines,
  buildMiniCandle,
  drawCandlePrices,
  drawCloseDistances,
  drawMiniCandle,
  paintExtremeTime,
  streakLabel,
  waveSettingsControl,
} from './cells';

/**
 * New York is four hours behind UTC on this date, hence 09:31:12.480 in the expectations. Non-zero
 * seconds and milliseconds let the minute, second and exact formats be told apart.
 */
const time = Date.UTC(2025, 2, 14, 13, 31, 12, 480);
const bar = (o: number, h: number, l: number, c: number): Bar => ({ time, o, h, l, c });
const node = () => appendLines(document.body, 1)[0];

beforeEach(() => {
  document.body.replaceChildren();
});
// The lookup holds its documents outside the body, so emptying the body doesn't release them. The
// tool document is switched off by the test that sets it.
afterEach(() => setOrderBookDocument());

test('an element is found in its floating window, and the main page wins', () => {
  const book = document.implementation.createHTMLDocument();
  const tool = document.implementation.createHTMLDocument();
  // The ids overlap on purpose: "both" is also given to an element of the main page, and "ladder"
  // is in both windows, where the order book must win.
  book.body.innerHTML = '<i id="ladder"></i><i id="both"></i>';
  tool.body.innerHTML = '<i id="report"></i><i id="ladder"></i>';
  setOrderBookDocument(book);
  setToolDocument(tool, true);
  const own = node();
  own.id = 'both';
  expect($('both')).toBe(own);
  expect($('ladder')?.ownerDocument).toBe(book);
  expect($('report')?.ownerDocument).toBe(tool);
  setToolDocument(tool, false);
  expect($('report')).toBeNull();
});

test('a mini candle stands in its range and hides while a price is missing', () => {
  const figure = buildMiniCandle(document.body);
  const { candle, candleWick, candleBody, candleEmpty } = figure;
  // The range is 14 − 6 = 8. The body starts (14 − 10) / 8 = 50% from the top and is |8 − 10| / 8
  // = 25% high; the close is under the open, hence negative.
  drawMiniCandle(figure, bar(10, 14, 6, 8));
  expect([candle.className, candleBody.style.top, candleBody.style.height]).toEqual([
    'mini-candle negative',
    '50%',
    '25%',
  ]);
  // With a range of 0 there is nothing to divide by, so the body is placed in the middle with no
  // height and the wick is hidden.
  drawMiniCandle(figure, bar(10, 10, 10, 10));
  expect([candleWick.hidden, candleBody.className, candleBody.style.top]).toEqual([
    true,
    'mini-candle-body doji',
    '50%',
  ]);
  drawMiniCandle(figure, bar(Number.NaN, 14, 6, 8));
  expect([candle.hidden, candleEmpty.hidden]).toEqual([true, false]);
});

test('painting the same bar again writes nothing', () => {
  const figure = buildMiniCandle(document.body);
  const missing = buildMiniCandle(document.body);
  const [open, high, highTime, low, lowTime, ...pair] = appendLines(document.body, 7);
  const draw = () => {
    // The bar is a new object on each draw, so the writes must be skipped by comparing the values
    // shown, not the object. It has an exact time for the high and none for the low, which covers
    // both texts.
    const shown = { ...bar(10, 13, 6, 8), hTime: time };
    drawMiniCandle(figure, shown);
    drawCandlePrices({ open, high, highTime, low, lowTime }, shown);
    drawCloseDistances(pair, shown);
    drawMiniCandle(missing, undefined);
  };
  draw();
  const observer = new MutationObserver(() => {});
  observer.observe(document.body, { subtree: true, childList: true, characterData: true, attributes: true });
  draw();
  // The records are taken at once, before the observer's callback would get them. Listing
  // attribute names makes a failure say what was rewritten.
  expect(observer.takeRecords().map(record => record.attributeName ?? record.type)).toEqual([]);
  observer.disconnect();
});

test('the time of an extreme says how well it is known', () => {
  const cell = node();
  // Each case holds the exact time, the estimate, the options and the expected text, going from
  // the best known time down to none.
  const cases: [Parameters<typeof paintExtremeTime>[1], number | undefined, object, string][] = [
    [time, time, {}, '09:31:12.480'],
    [undefined, time, {}, '≈ 09:31'],
    [undefined, time, { seconds: true }, '≈ 09:31:12'],
    [undefined, time, { includeDate: true }, '≈ 2025-03-14 09:31'],
    [undefined, undefined, { tradingDate: Date.UTC(2025, 2, 13), includeDate: true }, '2025-03-13'],
    [undefined, undefined, {}, '—'],
  ];
  for (const [exact, estimate, options, text] of cases) {
    paintExtremeTime(cell, exact, estimate, options);
    expect(cell.textContent).toBe(text);
  }
  const [open, high, highTime, low, lowTime] = appendLines(document.body, 5);
  const shown = { ...bar(10, 13, 6, 8), hTime: time, lMinute: time };
  // An exact time asked for in approximate seconds loses its milliseconds and gains the "≈". The
  // low has only a minute, so it isn't given seconds it doesn't have.
  drawCandlePrices({ open, high, highTime, low, lowTime }, shown, {}, { approxSeconds: true });
  expect([highTime.textContent, lowTime.textContent]).toEqual(['≈ 09:31:12', '≈ 09:31']);
});

test('the distances of a close keep their points when a per cent has no meaning', () => {
  const pair = appendLines(document.body, 2);
  // The high is 14 − 8 = 6 points above the close, and 6 / 8 gives 75 per cent.
  drawCloseDistances(pair, bar(10, 14, 6, 8));
  expect(pair[0].textContent).toBe(`H−C  ${number(6)} pts · ${pct(75)}`);
  // A close of 0 makes the share 1 / 0, which isn't finite; the distance 0 − (−1) = 1 is still
  // shown.
  drawCloseDistances(pair, bar(1, 2, -1, 0));
  expect(pair[1].textContent).toBe(`C−L  ${number(1)} pts · —`);
  drawCloseDistances(pair, undefined);
  expect([pair[0].textContent, pair[0].className]).toEqual(['H−C  —', 'close-distance']);
});

test('a streak over the whole history is marked', () => {
  const labels = [null, { direction: 0, count: 0 }, { direction: -1, count: 12, capped: true }].map(
    streakLabel,
  );
  expect(labels).toEqual(['—', '0', '↓ 12+']);
});

test('the wave settings open for the unit of their row', () => {
  // The select starts on its first option, 5m, so opening the settings for 1h has to change it and
  // fire one change event.
  document.body.innerHTML = `<select id="chart-level-frame"><option>5m</option><option>1h</option></select>
    <dialog id="wave-bias-settings-dialog"></dialog><label id="waves"></label><label id="poc"></label>`;
  const changed = vi.fn();
  $('chart-level-frame')!.addEventListener('change', changed);
  expect(waveSettingsControl($('poc')!, 'POC', '1h')).toBe($('poc'));
  const row = waveSettingsControl($('waves')!, 'TTM Squeeze', '1h');
  // The new row takes the label's place in the body and holds the label as its first child.
  expect([row.parentElement, row.firstElementChild]).toEqual([document.body, $('waves')]);
  row.querySelector('button')!.click();
  expect($<HTMLSelectElement>('chart-level-frame')!.value).toBe('1h');
  expect(changed).toHaveBeenCalledOnce();
  expect($<HTMLDialogElement>('wave-bias-settings-dialog')!.open).toBe(true);
});
