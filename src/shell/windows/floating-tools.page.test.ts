import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { $ } from '../lookup';
import { makeInlineToolDetachable, makeToolDetachable } from './floating-tools';

const opened: Window[] = [];
const open = window.open.bind(window);

beforeEach(() => {
  vi.spyOn(window, 'open').mockImplementation((...wanted) => {
    const made = open(...wanted);
    if (made) opened.push(made);
    return made;
  });
  document.body.innerHTML = `<button id="opener"></button>
    <dialog id="report" aria-labelledby="report-title">
      <div class="options-header"><h2 id="report-title">Rapport</h2><form method="dialog"><button id="leave">Fermer</button></form></div>
      <output id="value">12</output>
    </dialog>
    <p id="after"></p>`;
});
afterEach(() => {
  for (const made of opened.splice(0)) made.close();
  vi.restoreAllMocks();
});

function setup() {
  const dialog = $<HTMLDialogElement>('report')!;
  const closed = vi.fn();
  dialog.addEventListener('close', closed);
  const onWindowChange = vi.fn();
  const tool = makeToolDetachable(dialog, ['opener'], { onWindowChange });
  return { dialog, closed, onWindowChange, tool, button: dialog.querySelector('button')! };
}
const atHome = (dialog: Element) =>
  dialog.ownerDocument === document && dialog.nextElementSibling?.id === 'after';
const settled = () => new Promise(done => setTimeout(done, 60));

test('a dialog works in its own window and comes back modal without ever having been closed', async () => {
  const { dialog, closed, onWindowChange, tool, button } = setup();
  dialog.showModal();
  button.click();
  const [own] = opened;
  expect([own.document.title, button.textContent, tool.detached]).toEqual([
    'Quorvantelis · Rapport',
    'Rattacher',
    true,
  ]);
  expect([dialog.ownerDocument === own.document, dialog.open, dialog.matches(':modal')]).toEqual([
    true,
    true,
    false,
  ]);
  expect($('value')?.textContent).toBe('12');
  // What has no room there tells the rest, as in the panel.
  $('value')!.style.cssText = 'display: block; overflow: hidden; width: 4px';
  $('value')!.dispatchEvent(new PointerEvent('pointerover', { bubbles: true, pointerType: 'mouse' }));
  expect($('value')!.title).toBe('12');
  const focus = vi.spyOn(own, 'focus');
  const opening = vi.fn();
  $('opener')!.addEventListener('click', opening);
  $('opener')!.click();
  expect([focus.mock.calls.length, opening.mock.calls.length]).toEqual([1, 0]);

  button.click();
  expect([atHome(dialog), dialog.matches(':modal'), tool.detached, button.textContent]).toEqual([
    true,
    true,
    false,
    'Détacher',
  ]);
  await settled();
  expect(closed).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(own.closed).toBe(true));
  expect(onWindowChange.mock.calls.map(([shown]) => shown === window)).toEqual([false, true]);
});

test.each([
  ['the window is closed', () => opened[0].close()],
  ['the dialog is closed', () => $('leave')!.click()],
  ['the panel page goes away', () => window.dispatchEvent(new PageTransitionEvent('pagehide'))],
])('a dialog comes back closed when %s, every time', async (_, leave) => {
  const { dialog, closed, button } = setup();
  for (const times of [1, 2]) {
    button.click();
    expect(dialog.ownerDocument).not.toBe(document);
    leave();
    await vi.waitFor(() => expect(atHome(dialog)).toBe(true));
    await settled();
    // The browser tells of the closing when it finds the time.
    await vi.waitFor(() =>
      expect([dialog.open, closed.mock.calls.length, opened[0].closed]).toEqual([false, times, true]),
    );
    opened.length = 0;
  }
});

test('a refused window leaves the dialog where it is and says so', () => {
  const { dialog, button } = setup();
  vi.mocked(window.open).mockReturnValue(null);
  dialog.showModal();
  button.click();
  expect([atHome(dialog), dialog.matches(':modal')]).toEqual([true, true]);
  expect(dialog.querySelector('[role=status]:not([hidden])')?.textContent).toBe(
    'Chrome a bloqué la fenêtre détachée.',
  );
});

test('a section of the panel comes back open with its openers as they were', async () => {
  document.body.innerHTML = `<button id="opener" aria-controls="journal"></button><button id="detach" hidden></button>
    <p id="feedback" hidden></p><details id="journal"></details><p id="after"></p>`;
  const section = $<HTMLDetailsElement>('journal')!;
  const detach = makeInlineToolDetachable(section, {
    title: 'Journal',
    button: $<HTMLButtonElement>('detach')!,
    feedback: $('feedback')!,
    openers: [$('opener')!],
  });
  expect([detach(), detach(), opened.length]).toEqual([true, true, 1]);
  expect($('opener')!.outerHTML).toBe(
    '<button id="opener" title="Afficher la fenêtre « Journal »"></button>',
  );
  opened[0].close();
  await vi.waitFor(() => expect(atHome(section)).toBe(true));
  expect([section.open, $('detach')!.textContent, $('opener')!.hasAttribute('title')]).toEqual([
    true,
    'Détacher',
    false,
  ]);
  expect($('opener')!.getAttribute('aria-expanded')).toBe('true');
});
