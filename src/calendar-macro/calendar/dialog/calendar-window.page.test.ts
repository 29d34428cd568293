/*
 * Checks the detachable dialog against real browser windows. The spy on `window.open` passes each
 * call through and keeps the window in `opened`, so a test can close it as a user would and the
 * cleanup can close what is left.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { $ } from '../../../shell/lookup';
import { setupDetachableDialog } from './calendar-window';

const open = window.open.bind(window);
let opened: Window | null;
const page = URL.createObjectURL(
  new Blob(['<main id="calendar-window-host"></main>'], { type: 'text/html' }),
);

beforeEach(() => {
  document.body.innerHTML =
    '<dialog id="calendar"><button id="detach">Détacher</button><p id="inside"></p></dialog><i></i>';
  vi.spyOn(window, 'open').mockImplementation((...wanted) => (opened = open(...wanted)));
});
afterEach(() => {
  opened?.close();
  vi.restoreAllMocks();
});

function setup() {
  const dialog = $<HTMLDialogElement>('calendar')!;
  const button = $<HTMLButtonElement>('detach')!;
  const report = vi.fn();
  setupDetachableDialog(dialog, button, { url: page, report });
  dialog.showModal();
  // The `<i>` after the dialog marks its place: being home means the right document and the old
  // position in it.
  const isHome = () => dialog.ownerDocument === document && dialog.nextElementSibling?.tagName === 'I';
  return { dialog, button, report, isHome };
}

test('the dialog moves out with all it holds, and every way back leads home', async () => {
  const { dialog, button, isHome } = setup();
  const leave = async () => {
    button.click();
    await vi.waitFor(() => expect(button.textContent).toBe('Rattacher'));
    expect([isHome(), dialog.open, $('inside')?.isConnected]).toEqual([false, true, true]);
  };
  await leave();
  button.click();
  expect([isHome(), dialog.matches(':modal'), button.textContent]).toEqual([true, true, 'Détacher']);

  await leave();
  dialog.close();
  // The browser sends `close` in a later task, so this way home must be waited for, while the
  // click above restores at once.
  await vi.waitFor(() => expect(isHome()).toBe(true));
  expect([dialog.open, opened!.closed]).toEqual([false, true]);

  dialog.showModal();
  await leave();
  opened!.close();
  await vi.waitFor(() => expect([isHome(), dialog.open]).toEqual([true, false]));
});

test('a refused window leaves the dialog open and says why', async () => {
  const { dialog, button, report, isHome } = setup();
  vi.mocked(window.open).mockReturnValue(null);
  button.click();
  // Enabling the button is the last step of a detachment, so the report has been made by then.
  await vi.waitFor(() => expect(button.disabled).toBe(false));
  expect([isHome(), dialog.open, report.mock.calls]).toEqual([
    true,
    true,
    [['Autorise l’ouverture de la fenêtre du calendrier.']],
  ]);
});
