/*
 * Exercises the reasons panel on its real markup: opening it from the scenario cards, ticking
 * reasons for the chart, and showing past proposals. A fresh page and panel are set up before each
 * test, already synced and positioned. The tests then click, replace `model` or sync with a
 * changed moment, and read the outcome from the page and from what the panel returns. Live ticks
 * come back through `focus`, those of a past proposal through `historyFocus`.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { $ } from '../../shell/lookup';
import type { TradeGradeGeometry } from '../grades/card-geometry';
import type { TradeGradeSummary } from '../grades/types';
import markup from './dom.html?raw';
import { type ReasonsMoment, setupChartTradeReasons, type TradeReasonsPanel } from './panel';
import type { JournalTradeReason, PastProposal, TradeReasons } from './types';

/**
 * The offset is written out, so the New York time expected below doesn't depend on the zone of the
 * machine.
 */
const now = Date.parse('2026-03-05T10:20-05:00');
const reason = (id: string, side: 1 | -1 | 0, isDrawn = true): JournalTradeReason => ({
  id,
  side,
  label: id,
  visual: isDrawn ? { lines: [{ price: 21_000 }] } : undefined,
});
const box = { left: 6, top: 80, width: 133, height: 124 };
/**
 * The long card is 133 wide and the short one 134, on either side of the least width for a
 * caption.
 */
const geometry = { long: box, short: { ...box, width: 134 }, reasons: { left: 170, top: 6, width: 800 } };
/**
 * Both cards get the same prices, with the stop under the entry and the target above it, as fits a
 * long trade.
 */
const levels = { available: true, entry: 100, stop: 90, target: 120 };
const cards = [
  { side: 1, grade: 'B-', ...levels },
  { side: -1, grade: 'C', ...levels },
];
const summary = { asOf: now, label: '5 min', cards } as unknown as TradeGradeSummary;
const state = {} as MarketState;
const scope = { instrument: 'MNQH6', mode: 'live', session: 'zirivez' } as const;
const proposal: PastProposal = { ...scope, id: 'p1', side: -1, start: now - 60_000, frame: '5m' };

let model: TradeReasons;
let panel: TradeReasonsPanel;
const moment = (change: Partial<ReasonsMoment> = {}): ReasonsMoment => ({
  summary,
  state,
  now,
  visible: true,
  scope,
  ...change,
});
const hit = (side: number) =>
  document.querySelector<HTMLButtonElement>(`.chart-trade-grade-hit[data-side="${side}"]`)!;
const isOpen = () => !$('chart-trade-reasons-panel')!.hidden;
const status = () => $('chart-trade-reasons-status')!.textContent;
const item = (label: string) =>
  [...document.querySelectorAll<HTMLElement>('.chart-trade-reason')].find(
    node => node.textContent === label,
  )!;

beforeEach(() => {
  // The content of a template element is inert and queries on the document don't find it, so the
  // tags are removed and what they hold becomes part of the page.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  const reasons = [reason('a', 1), reason('b', -1), reason('c', 0, false), reason('d', -1)];
  model = { asOf: now, scope: '5m', reasons };
  // `read` looks up the variable when called, so a test can assign a new `model` and sync.
  panel = setupChartTradeReasons({ $, read: () => model, onChange: vi.fn(), detachable: false });
  panel.sync(moment());
  panel.position(geometry as unknown as TradeGradeGeometry);
});

test('a card shows its arguments, and those that are ticked stay on the chart', () => {
  hit(-1).click();
  expect([isOpen(), $('chart-trade-reasons-title')!.textContent]).toEqual([
    true,
    'Arguments du Journal · Carte SHORT',
  ]);
  // Reason c has no picture to put on the chart, so it is a plain element rather than a button.
  expect(item('c').tagName).toBe('DIV');
  item('d').click();
  item('a').click();
  expect(status()).toBe('2 repères affichés');
  // A second click on the open card closes the panel, but the ticks stay. The summary follows the
  // order of the model, a before d, not that of the clicks.
  hit(-1).click();
  expect(isOpen()).toBe(false);
  expect(panel.focus()).toMatchObject({ title: 'Motifs SHORT · 2 repères', summary: ['a', 'd'] });

  // Its values have moved: the same item is still ticked.
  const shown = item('d');
  hit(-1).click();
  // Reason a is gone from the new model, so one of the two ticks remains.
  model = { ...model, reasons: [{ ...reason('d', -1), contribution: 2 }, reason('b', -1)] };
  panel.sync(moment());
  expect([shown.isConnected, shown.ariaPressed, status()]).toEqual([true, 'true', '1 repère affiché']);
  // Changing to the other card starts with nothing ticked.
  hit(1).click();
  expect([panel.focus(), status()]).toEqual([undefined, '0 repère affiché']);
});

// The summary stays at `now` while the clock moves: an age of 15,000 ms is still accepted, 15,001
// ms is not. The other market is an equal but different object, so identity decides.
test.each([
  ['grades of 15 seconds', { now: now + 15_000 }, true],
  ['older ones', { now: now + 15_001 }, false],
  ['another market', { state: {} as MarketState }, false],
  ['a hidden forecast', { visible: false }, false],
])('%s: the panel stays open is %s', (_, change, stays) => {
  hit(1).click();
  panel.sync(moment(change));
  expect(isOpen()).toBe(stays);
});

test('another context forgets what was ticked', () => {
  hit(1).click();
  item('a').click();
  model = { ...model, scope: '15m' };
  panel.sync(moment());
  expect([isOpen(), panel.focus()]).toEqual([false, undefined]);
});

test('only levels that can be drawn are drawn', () => {
  const boxes = [...document.querySelectorAll<HTMLInputElement>('.chart-trade-grade-levels input')];
  expect(boxes.map(({ disabled }) => disabled)).toEqual([false, true]);
  // Both boxes are ticked from code, the disabled one too, to show that a tick alone doesn't make
  // a side drawable.
  for (const toggle of boxes) toggle.checked = true;
  expect(panel.levelSides()).toEqual([1]);
  const captions = [...document.querySelectorAll<HTMLElement>('.chart-trade-grade-levels span')];
  expect(captions.map(({ hidden }) => hidden)).toEqual([true, false]);
  // Without a geometry the tick on the long side no longer counts.
  panel.position(undefined);
  expect(panel.levelSides()).toEqual([]);
});

test('a past proposal shows its own arguments until its market is left', () => {
  const trigger = hit(1);
  // A proposal without a side opens nothing.
  panel.openHistory({ ...proposal, side: 0 }, trigger);
  expect(isOpen()).toBe(false);
  panel.openHistory(proposal, trigger);
  expect(status()).toBe('Arguments non enregistrés.');
  // A reconstruction for a proposal other than the open one is refused. With the right id but no
  // reasons yet, the panel reports loading.
  expect(panel.setHistoryReconstruction({ ...proposal, id: 'p2' }, [])).toBe(false);
  panel.setHistoryReconstruction(proposal);
  expect(status()).toBe('Chargement des bougies historiques…');
  // In the history a reason without a picture can be ticked all the same: it becomes a caption at
  // the start of the proposal.
  panel.setHistoryReconstruction(proposal, [reason('x', -1, false)]);
  item('x').click();
  expect(status()).toMatch(/^Analyse technique recalculée .+ \(NY\) · 1 repère affiché$/);
  const asOf = proposal.start;
  const argumentCaption = { label: 'x', side: -1, time: asOf };
  expect(panel.historyFocus()).toEqual({ asOf, layers: [{ argumentCaption }] });

  // An ordinary sync leaves the history open; a change of instrument closes it and drops its
  // focus.
  panel.sync(moment());
  expect(isOpen()).toBe(true);
  panel.sync(moment({ scope: { ...scope, instrument: 'MESH6' } }));
  expect([isOpen(), panel.historyFocus()]).toEqual([false, undefined]);
});

test('recorded arguments are told with their time', () => {
  const reasons = [reason('y', 1)];
  panel.openHistory({ ...proposal, reasons, reasonsAt: proposal.start }, hit(1));
  expect(status()).toBe('0 repère affiché');
  // Recorded arguments go before recalculated ones, so the reconstruction is refused.
  expect(panel.setHistoryReconstruction(proposal, [])).toBe(false);
  panel.closeHistory();
  // These were recorded a minute after the start of the proposal, so the status names their time;
  // at the start itself it didn't.
  panel.openHistory({ ...proposal, reasons, reasonsAt: now }, hit(1));
  expect(status()).toMatch(/^Arguments enregistrés le 2026-03-05 10 h 20 min 00 s \(NY\) · 0 repère/);
  // Escape gives the focus back to the button that was passed as the trigger.
  $('chart-trade-reasons-panel')!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  expect([isOpen(), document.activeElement]).toEqual([false, hit(1)]);
});
