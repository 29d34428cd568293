/*
 * Tests the lane against the markup of the page, with the date held at a fixed moment. openLane
 * plays the part of the chart: each draw plans the lane, asks for its height and then runs the
 * step after drawing with a matching layout. The feed state and, by default, the events are read
 * from shared variables at each draw, so a test can change them in between; they are set anew
 * before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChartInput, ChartLayout } from '../../../chart/types';
import type { Bar } from '../../../market-time/types';
import { $ } from '../../../shell/lookup';
import markup from '../dom.html?raw';
import { type FinvizEvent, finvizEvent, finvizEventKinds } from '../events/event';
import type { FinvizFeedState } from '../feed';
import { finvizLane } from './lane';

/**
 * Noon in New York, still on winter time; 9 March in the tests below lies after this moment.
 */
const now = Date.parse('2026-03-05T12:00-05:00');
/**
 * Three hourly bars at 10:00, 11:00 and 12:00 New York time, the last one starting at now.
 */
const bars = [0, 1, 2].map((hour): Bar => ({ time: now - (2 - hour) * 3_600_000, o: 1, h: 1, l: 1, c: 1 }));
const columns = { width: 900, left: 4, right: 800, candleWidth: 600, spacing: 200 };

let state: FinvizFeedState;
let events: FinvizEvent[];

beforeEach(() => {
  // Dates alone are faked, so timers run as usual. The fixed year also keeps captions such as "5
  // mars" free of a year.
  vi.useFakeTimers({ toFake: ['Date'], now });
  // What stands inside a template element isn't part of the document tree, so the tags are
  // stripped to let the lane find its elements.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  state = 'available';
  events = [
    finvizEvent('earnings', 'AAPL', { date: '2026-03-05' }, { epsActual: 2, epsEstimate: 1 }),
    finvizEvent('rating', '<b>X', { date: '2026-03-05' }, { ratingKind: 'action', action: 'Upgrade' }),
    finvizEvent('dividend', 'MSFT', { date: '2026-03-09' }, { amount: 0.9, currency: 'USD' }),
  ];
});
afterEach(() => {
  vi.useRealTimers();
});

/** Draws the lane as the chart does. */
function openLane(overlay = () => ({ events, visibleKinds: finvizEventKinds })) {
  const lane = finvizLane({ overlay, state: () => state });
  return (change: Partial<ChartInput> = {}) => {
    const input = {
      bars,
      unitKey: '1h',
      unit: { key: '1h', minutes: 60 },
      now,
      replay: false,
      ...change,
    } as ChartInput;
    // Without events the plan is undefined, which counts here as no lane at all.
    const lanes = lane.plan(input, {})?.lanes?.(columns) ?? [];
    const layout = {
      ...columns,
      bars,
      // A lane has a top when it was given a height; undefined tells the lane to clear its
      // markers.
      laneTop: () => (lanes.length ? 400 : undefined),
    } as unknown as ChartLayout;
    lane.after!(layout, input);
    return lanes;
  };
}

const markers = () => [...document.querySelectorAll<HTMLElement>('.finviz-chart-marker')];
const summary = () => [...$('chart-finviz-summary')!.children].map(button => button.textContent?.trim());

test('events stand under their candles, and a marker opens their details', () => {
  const draw = openLane();
  expect(draw()).toEqual([{ id: 'finviz', order: 20, height: 26 }]);
  expect(markers().map(({ dataset: { kind, tone } }) => [kind, tone])).toEqual([['earnings', 'bull']]);
  // The dividend is still ahead: it is summed up but has no marker. The rating of today, which has
  // no time, isn't expected among the known ones, and without coverage its text is "indisponible".
  expect(summary()).toEqual([
    'Résultats · 5 mars · AAPL',
    'Dividendes · 9 mars · MSFT',
    'Notes d’analystes · indisponible',
  ]);

  const [marker] = markers();
  // The pointer must not be a touch, which shows no preview.
  marker.dispatchEvent(new PointerEvent('pointerenter', { pointerType: 'mouse' }));
  expect($('chart-finviz-tooltip')!.textContent).toContain('BPA +100 %');
  draw({ now: now + 1000 });
  // A second later the groups are worked out again, yet the button must remain the same element,
  // or hover and focus would be lost.
  expect(markers()[0]).toBe(marker);
  marker.click();
  expect($('chart-finviz-tooltip')!.matches(':popover-open')).toBe(false);
  expect($('chart-finviz-event-title')!.textContent).toBe('Résultats · Finviz');
  expect($('chart-finviz-event-details')!.textContent).toContain(
    'BPA · 2 $ US publié · 1 $ US attendu · +100 %',
  );

  // A replay may not know these events yet.
  draw({ replay: true });
  expect($<HTMLDialogElement>('chart-finviz-event-dialog')!.open).toBe(false);
  expect(markers()).toEqual([]);
});

test('a replay that is set back within a minute forgets the result of that minute', () => {
  // The result comes 30 seconds after noon, between the two replay moments below.
  const moment = { date: '2026-03-05', time: now + 30_000, timePrecision: 'second' } as const;
  // The same object serves both draws, so a new overlay can't be what refreshes the summary.
  const overlay = { events: [finvizEvent('earnings', 'AAPL', moment)], visibleKinds: finvizEventKinds };
  const draw = openLane(() => overlay);
  draw({ replay: true, now: now + 40_000 });
  expect([markers().length, summary()[0]]).toEqual([1, 'Résultats · 5 mars · AAPL']);
  // 12:00:40 and 12:00:20 share a minute, so the minute alone wouldn't show the step back.
  draw({ replay: true, now: now + 20_000 });
  expect([markers().length, summary()[0]]).toEqual([0, 'Résultats · aucun événement enregistré']);
});

test('the page says why there is nothing to see', () => {
  const draw = openLane();
  const status = () => $('chart-finviz-events-status')!;
  // A month before the first bar: it has happened but has no candle to stand under.
  events = [finvizEvent('earnings', 'AAPL', { date: '2026-02-05' })];
  draw();
  expect(status().textContent).toBe('Des événements sont hors des bougies affichées.');
  expect($('chart-finviz-daily')!.hidden).toBe(false);

  events = [];
  state = 'quota';
  draw();
  expect(status().textContent).toBe('Limite Finviz atteinte · reprise automatique.');
  expect(summary()[0]).toBe('Résultats · actualisation différée');
  expect($('chart-finviz-daily')!.hidden).toBe(true);

  // The quota still holds, but a replay shows no text of the live feed.
  draw({ replay: true });
  expect(status().hidden).toBe(true);
  expect(summary()[0]).toBe('Résultats · aucun événement enregistré');
});
