/*
 * Checks how wireTables restores the stored views and stores new choices. openWindow catches the
 * settings entry that wireTables adds and calls its restore by hand, so that the save spy shows
 * whether restoring alone already writes. The tests then use the real markup: they click, press
 * keys and toggle the menu, and compare what is shown with what was saved.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { $ } from '../../shell/lookup';
import type { SettingsEntry } from '../../shell/settings';
import markup from '../../tables-alerts/tables/dom.html?raw';
import type { Panel } from '../panel';
import { wireTables } from './wire-tables';

beforeEach(() => {
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
});

function openWindow(stored: Record<string, unknown>, detached?: string) {
  let entry: SettingsEntry | undefined;
  const save = vi.fn();
  const panel = {
    mode: { detached },
    settings: { save, add: (added: SettingsEntry) => (entry = added) },
    renderNow: vi.fn(),
    scheduleChartRender: vi.fn(),
    loadSessionArchive: vi.fn(),
  } as unknown as Panel;
  wireTables(panel);
  entry!.restore(stored);
  return { panel, save };
}

/** The browser tells later that the menu was opened or closed. */
const toggled = () =>
  new Promise(told => $('variation-menu')!.addEventListener('toggle', told, { once: true }));

// The ratio limit is stored as text: '2' comes back as the number 2, while a stored number 2 is
// refused and leaves 1.5.
test('the stored views come back, and only sound values count', async () => {
  const { panel, save } = openWindow({
    ratioLimit: '2',
    sessionMode: true,
    miniCandleView: 'session',
    emaMode: true,
    variationOpen: false,
  });
  expect([panel.tables!.ratioLimit(), panel.tables!.sessionMode]).toEqual([2, true]);
  const hidden = ['timeframe-view', 'quote-summary', 'sma-view'].map(id => $(id)!.hidden);
  expect(hidden).toEqual([true, true, true]);
  expect($('market-title')!.textContent).toBe('Sessions de marché');
  expect($<HTMLDetailsElement>('variation-menu')!.open).toBe(false);
  // Closing the menu during the restore fires its toggle event later, so checking for a save
  // before that would prove nothing.
  await toggled();
  expect(save).not.toHaveBeenCalled();

  // Fresh markup keeps the first window's listeners and shown state out of the second.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  const { tables } = openWindow({ ratioLimit: 2, sessionMode: 'yes', miniCandleView: 'x' }).panel;
  expect([tables!.ratioLimit(), tables!.sessionMode, tables!.miniCandleView]).toEqual([1.5, false, 'time']);
});

test('a choice shows at once and is stored', async () => {
  const { panel, save } = openWindow({});
  $('market-flip')!.click();
  $('average-flip')!.click();
  expect([$('session-view')!.hidden, $('ema-view')!.hidden]).toEqual([false, false]);
  expect(panel.loadSessionArchive).toHaveBeenCalledOnce();
  expect(panel.renderNow).toHaveBeenCalledOnce();
  // An event built this way doesn't bubble unless told to, so it is sent to the very button that
  // has to handle it.
  const press = (id: string, key: string) => $(id)!.dispatchEvent(new KeyboardEvent('keydown', { key }));
  // The arrow both moves the focus and chooses: the session view is among the saved choices below,
  // and Home then brings back the time view.
  press('mini-candles-time', 'ArrowLeft');
  expect(document.activeElement).toBe($('mini-candles-session'));
  press('mini-candles-session', 'Home');
  $<HTMLDetailsElement>('variation-menu')!.open = false;
  await toggled();
  // The list also fixes the order, one save per choice. The menu comes last because its event is
  // awaited.
  expect(save.mock.calls.map(([choice]) => choice)).toEqual([
    { sessionMode: true },
    { emaMode: true },
    { miniCandleView: 'session' },
    { miniCandleView: 'time' },
    { variationOpen: false },
  ]);
});

// The stored session mode is ignored here, though it is valid. The flip of the averages still
// works in the window, but it must not overwrite the choice stored for the main one.
test('a detached candle table shows units and stores nothing', () => {
  const { panel, save } = openWindow({ sessionMode: true }, 'bougies');
  expect(panel.tables!.sessionMode).toBe(false);
  $('average-flip')!.click();
  expect($('ema-view')!.hidden).toBe(false);
  expect(save).not.toHaveBeenCalled();
});
