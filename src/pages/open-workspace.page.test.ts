/*
 * Checks that `openWorkspace` swaps the startup text for the workspace in a fixed order, and that
 * a failure swaps them back. `setup` writes a small page into the global document and returns its
 * two elements with a mocked layer, whose calls the tests count.
 */
import { expect, test, vi } from 'vitest';
import { openWorkspace } from './open-workspace';

function setup(view: string) {
  document.documentElement.dataset.platformView = view;
  document.body.innerHTML =
    '<p id="platform-startup">Ouverture…</p><main data-platform-workspace hidden></main>';
  const layer = { fetch, scopeWorkspace: vi.fn(async () => {}), ready: vi.fn(), fail: vi.fn() };
  const main = document.querySelector('main')!;
  const startup = document.querySelector('p')!;
  return { layer, main, startup };
}

test('the workspace is shown, bound to its user, started and then ready', async () => {
  const { layer, main, startup } = setup('panel');
  // A failed expectation in here ends in the catch of `openWorkspace` and not in the test; it is
  // noticed because `ready` is then never called.
  const panel = vi.fn(async () => {
    expect(layer.scopeWorkspace).toHaveBeenCalledTimes(1);
    expect([main.hidden, startup.hidden, layer.ready.mock.calls.length]).toEqual([false, true, 0]);
  });
  await openWorkspace(document, layer, { panel });
  expect(panel).toHaveBeenCalledTimes(1);
  expect(layer.ready).toHaveBeenCalledTimes(1);
});

test.each([
  ['outside the app', 'panel', false],
  ['with an unknown view', 'other', true],
  ['when the start fails', 'panel', true],
])('%s one sentence takes the place of the workspace', async (_, view, android) => {
  const { layer, main, startup } = setup(view);
  const panel = vi.fn().mockRejectedValue(new Error('start'));
  await openWorkspace(document, android ? layer : undefined, { panel });
  expect(main.hidden).toBe(true);
  expect(startup.hidden).toBe(false);
  expect(startup.textContent).toBe('Impossible d’ouvrir Quorvantelis sur cet appareil.');
  expect(layer.ready).not.toHaveBeenCalled();
  // The layer is bound to the user before the view is looked up, so even an unknown view counts
  // one call.
  expect(layer.scopeWorkspace).toHaveBeenCalledTimes(android ? 1 : 0);
});
