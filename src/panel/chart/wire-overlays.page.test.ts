/*
 * Drives the overlay choices through the real menu and table markup and checks that rows, menu,
 * storage and further windows agree. `openWindow` wires the overlays, connects the table rows and
 * then restores from `local`. Since `local` is renewed only between tests, a second `openWindow`
 * within a test acts as the next window of the same trader. Saving and the building of row menus
 * finish later, which is why many checks poll.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import controls from '../../chart/controls/dom.html?raw';
import { $ } from '../../shell/lookup';
import { createSettings } from '../../shell/settings';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { buildTables } from '../../tables-alerts/tables/candle-table';
import tables from '../../tables-alerts/tables/dom.html?raw';
import { createKeys } from '../keys';
import type { Panel } from '../panel';
import { wireOverlays } from './wire-overlays';

const area = (values?: Record<string, unknown>) =>
  createMemoryArea({ chartIndicatorsByUnit: true, ...values });
let local: ReturnType<typeof area>;

async function openWindow() {
  // The unit select belongs to another part of the chart, so a small one stands in; its options
  // have their text as value. The `template` tags go so that their content can be found.
  document.body.innerHTML =
    `<select id="chart-frame"><option>5m<option>1w</select>${controls}${tables}`.replaceAll(
      /<\/?template[^>]*>/g,
      '',
    );
  const panel = {
    keys: createKeys(),
    chart: { layer: vi.fn(), unitKey: () => $<HTMLSelectElement>('chart-frame')!.value },
    tables: { rows: buildTables() },
    settings: createSettings(local),
    scheduleChartRender: vi.fn(),
  } as unknown as Panel;
  wireOverlays(panel);
  // Until this call, clicks in the table rows don't reach the store.
  panel.chartChoices!.connectRows();
  await panel.settings.restore();
  return panel;
}

/**
 * Reads the storage area itself, so it shows what was saved and not what the panel holds.
 */
const stored = async (key: string) => (await local.get(key))[key];
const field = (id: string) => $<HTMLInputElement>(id)!;
/** The box with a name in one of the lists. */
const box = (list: string, name: string) =>
  [...$(list)!.querySelectorAll('label')].find(label => label.textContent?.trim() === name)!
    .control as HTMLInputElement;
/** The box in the menu of a table row, which builds it when it opens. */
async function rowBox(panel: Panel, key: string, kind: string): Promise<HTMLInputElement> {
  const menu = panel.tables!.rows.find(row => row.frame.key === key)!.row.querySelector('details')!;
  // Opening fires `toggle` only later, and the boxes appear after that, hence the wait below.
  menu.open = true;
  const found = () => [...menu.querySelectorAll('label')].find(label => label.textContent === kind)?.control;
  await expect.poll(found).toBeDefined();
  return found() as HTMLInputElement;
}
const setField = (id: string, value: string) => {
  // Setting `value` from code fires no event, so the change has to be sent as well.
  field(id).value = value;
  field(id).dispatchEvent(new Event('change', { bubbles: true }));
};

beforeEach(() => {
  local = area();
});

test('one choice shows in the table, in both lists of the menu and in the next window', async () => {
  const panel = await openWindow();
  // With no overlays stored, the daily unit alone starts with two of them.
  expect(panel.chartChoices!.chartOverlays()).toEqual({ '1d': ['High / Low', 'Fibo'] });
  expect([(await rowBox(panel, '1d', 'Fibo')).checked, field('chart-level-frame').value]).toEqual([
    true,
    '5m',
  ]);

  // The regression is kept apart from the overlays, with its own list and its own storage key;
  // '5m' in `chartOverlays` ends up holding RSI alone.
  (await rowBox(panel, '5m', 'Régression')).click();
  box('chart-level-options', 'RSI').click();
  expect(box('chart-indicator-frames', '5 min').checked).toBe(true);
  expect((await rowBox(panel, '5m', 'RSI')).checked).toBe(true);
  expect(panel.chartChoices!.selectedRegressions()).toEqual(['5m']);
  // The menu follows the chart's unit under its own key, '1w' becoming 'week'. RSI was chosen for
  // 5m, so its box is empty here.
  setField('chart-frame', '1w');
  expect([field('chart-level-frame').value, box('chart-level-options', 'RSI').checked]).toEqual([
    'week',
    false,
  ]);

  // Both values must have arrived in storage before the next window reads them.
  await expect.poll(() => stored('chartRegressions')).toEqual(['5m']);
  await expect.poll(() => stored('chartOverlays')).toHaveProperty('5m', ['RSI']);
  const next = await openWindow();
  expect(next.chartChoices!.chartOverlays()['5m']).toEqual(['RSI']);
  expect([
    (await rowBox(next, '5m', 'RSI')).checked,
    (await rowBox(next, '5m', 'Régression')).checked,
  ]).toEqual([true, true]);
});

test('who switches figures on picks among them for that unit alone', async () => {
  const panel = await openWindow();
  // The chart stands on 5m, yet the menu turns to the figures of 15m, the unit of the row that was
  // clicked.
  (await rowBox(panel, '15m', 'Figures chartistes')).click();
  expect(field('chart-indicator-kind').value).toBe('Figures chartistes');
  expect([$<HTMLDetailsElement>('chart-pattern-settings')!.open, field('chart-pattern-frame').value]).toEqual(
    [true, '15m'],
  );
  // Undefined means that all types are drawn. Unticking the first leaves a list of the other 12,
  // for 15m only.
  expect(panel.chartChoices!.figureTypes('Figures chartistes', '15m')).toBeUndefined();
  $('chart-pattern-types')!.querySelector('input')!.click();
  expect(panel.chartChoices!.figureTypes('Figures chartistes', '15m')).toHaveLength(12);
  expect(panel.chartChoices!.figureTypes('Figures chartistes', '1h')).toBeUndefined();

  // Candlesticks can be picked before they are shown, and none at all is a choice too.
  setField('chart-indicator-kind', 'Chandeliers japonais');
  expect($('chart-pattern-unit-hint')!.hidden).toBe(false);
  $('chart-pattern-none')!.click();
  // An empty list means none, unlike undefined, and has to survive storage as such.
  await expect.poll(() => stored('chartCandlestickSettings')).toEqual({ '15m': [] });
  expect((await openWindow()).chartChoices!.figureTypes('Chandeliers japonais', '15m')).toEqual([]);
});

test('a number that is not sound gets its old value back', async () => {
  const panel = await openWindow();
  for (const kind of ['Support / Résistance', 'ADX']) box('chart-level-options', kind).click();
  // The fields of a kind show once it is chosen for the unit; no median was.
  expect([$('chart-support-settings')!.hidden, $('chart-median-settings')!.hidden]).toEqual([false, true]);
  // The rows build on one another: 15 is accepted, so 1.5 falls back to 15, and 600 or an empty
  // field falls back to the 7 accepted before.
  for (const [id, typed, shown] of [
    ['chart-support-touches', '1', '2'],
    ['chart-support-ticks', '15', '15'],
    ['chart-support-ticks', '1.5', '15'],
    ['chart-adx-period', '7', '7'],
    ['chart-adx-period', '600', '7'],
    ['chart-adx-period', '', '7'],
  ]) {
    setField(id, typed);
    // The id is compared too, so that a failure names the field.
    expect([id, field(id).value]).toEqual([id, shown]);
  }
  field('chart-support-useRsi').click();
  expect($('chart-support-rsi-fields')!.hidden).toBe(false);
  expect(panel.chartChoices!.supportSettings()).toEqual({
    '5m': expect.objectContaining({ ticks: 15, useRsi: true }),
  });
});

test('what another window chooses shows at once, except where the trader is typing or picking', async () => {
  const panel = await openWindow();
  box('chart-level-options', 'Support / Résistance').click();
  (await rowBox(panel, '15m', 'Figures chartistes')).click();
  $<HTMLDetailsElement>('chart-unit-menu')!.open = true;
  // Typed but not yet confirmed, as no `change` is sent.
  field('chart-support-ticks').value = '2';
  // Written straight to the area, past the panel's settings, the way another window's save would
  // arrive.
  await local.set({
    chartPeriodIndicatorsV1: { adx: { '5m': { period: 30 } } },
    chartSupportSettings: { '5m': { touches: 5, ticks: 25 } },
    chartOverlays: { '5m': ['Support / Résistance', 'ADX'], '1h': ['Figures chartistes'] },
  });
  await expect
    .poll(() => [field('chart-adx-period').value, field('chart-support-touches').value])
    .toEqual(['30', '5']);
  await expect.poll(() => panel.chartChoices!.chartOverlays()['1h']).toEqual(['Figures chartistes']);
  expect((await rowBox(panel, '5m', 'ADX')).checked).toBe(true);
  // The half-typed 2 stays although 25 was stored, and the figures stay on 15m although the other
  // window chose them for 1h.
  expect([field('chart-support-ticks').value, field('chart-pattern-frame').value]).toEqual(['2', '15m']);
  setField('chart-support-ticks', '20');
  // Confirming 20 keeps the 5 touches that came from the other window, so a save doesn't bring
  // back older values.
  await expect.poll(() => stored('chartSupportSettings')).toMatchObject({ '5m': { touches: 5, ticks: 20 } });
});

test('Escape closes the innermost thing only, and leaves it to a modal dialog', async () => {
  const { keys } = await openWindow();
  const close = vi.fn(() => true);
  // Returning true says that the key was used up; the handler stands in for something further out
  // than the row menu.
  keys.escape(30, 'surface', close);
  const press = () => {
    const event = new KeyboardEvent('keydown', { key: 'Escape', cancelable: true, bubbles: true });
    document.body.dispatchEvent(event);
    // Tells whether a handler took the key, which needs the event to be `cancelable`.
    return event.defaultPrevented;
  };
  const menu = document.querySelector<HTMLDetailsElement>('.unit-overlay-menu')!;
  menu.open = true;
  // The first press closes the menu and stops there; the second finds no open menu and reaches the
  // surface.
  expect([press(), menu.open, close.mock.calls.length]).toEqual([true, false, 0]);
  expect([press(), close.mock.calls.length]).toEqual([true, 1]);
  $<HTMLDialogElement>('chart-volume-dialog')!.showModal();
  // With a modal dialog open no handler runs and the default isn't prevented, so the count stays
  // at 1.
  expect([press(), close.mock.calls.length]).toEqual([false, 1]);
});
