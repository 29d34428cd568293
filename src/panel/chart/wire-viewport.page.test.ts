/*
 * Clicks the full-screen button in a page with a stubbed `chrome` and checks whether the old
 * window closes or stays with a message. Each row gives the part of a panel that matters, what
 * `windows.create` resolves to and the expected message; a row without one expects a single close
 * and a silent status line.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';
import { connectExpand } from './wire-viewport';

const create = vi.fn();
const close = vi.fn();
const status = vi.fn();

beforeEach(() => {
  vi.resetAllMocks();
  vi.stubGlobal('chrome', { storage: {}, windows: { create } });
  vi.stubGlobal('close', close);
  document.body.innerHTML = '<button id="expand"></button>';
});
afterEach(() => {
  vi.unstubAllGlobals();
});

test.each<[string, Partial<Panel>, unknown, string | undefined]>([
  ['closes the window that it replaces', {}, {}, undefined],
  [
    'keeps a window that watches a stop',
    { trading: { zirivez: { hasLocalTargets: () => true } } as Panel['trading'] },
    {},
    'Cette fenêtre reste ouverte : elle surveille tes TP/SL locaux.',
  ],
  [
    'keeps a window with a replay',
    { replayMarket: {} as Panel['replayMarket'] },
    {},
    'Cette fenêtre reste ouverte : le replay s’arrêterait avec elle.',
  ],
  ['keeps the window when none opens', {}, null, 'Impossible d’ouvrir la fenêtre plein écran.'],
])('the full-screen window %s', async (_, entries, opened, message) => {
  create.mockResolvedValue(opened);
  connectExpand({ status, ...entries } as unknown as Panel);
  const button = $<HTMLButtonElement>('expand')!;
  button.click();
  // The handler disables the button before its first await, so this already holds in the same turn
  // as the click. It enables the button last, so once that is seen the close or the message has
  // happened.
  expect(button.disabled).toBe(true);
  await vi.waitFor(() => expect(button.disabled).toBe(false));
  expect(create.mock.calls[0][0]).toMatchObject({
    url: expect.stringMatching(/\?plein-ecran$/),
    type: 'popup',
    state: 'fullscreen',
  });
  expect(status.mock.calls).toEqual(message ? [[message, 'warn']] : []);
  expect(close).toHaveBeenCalledTimes(message ? 0 : 1);
});
