/*
 * Drives the feed controls through real DOM events on a page with two selects and one button. A
 * small state object plays the rest of the program: `onChange` writes the chosen feed there, and
 * `read` and `isLocked` answer from it.
 */
import { expect, test, vi } from 'vitest';
import { setupChartFeedControls } from './chart-feed-controls';
import type { FeedKey } from './types';

test('both places of the feed stay in step, whatever comes of a choice', () => {
  const options = ['zirivez', 'ibkr', 'rithmic'].map(key => `<option>${key}</option>`).join('');
  document.body.innerHTML = `<select>${options}</select><select>${options}</select><button></button>`;
  const selects = [...document.querySelectorAll('select')];
  const button = document.querySelector('button')!;
  const state = { feed: 'ibkr' as FeedKey, locked: false };
  const onChange = vi.fn((feed: FeedKey) => {
    state.feed = feed;
  });
  const onReconnect = vi.fn();
  const sync = setupChartFeedControls({
    selects,
    buttons: [button],
    onChange,
    onReconnect,
    read: () => state.feed,
    isLocked: () => state.locked,
  });
  const choose = (feed: string) => {
    selects[1].value = feed;
    selects[1].dispatchEvent(new Event('change'));
    return selects.map(({ value }) => value);
  };
  expect(choose('ibkr')).toEqual(['ibkr', 'ibkr']);
  expect(onChange).not.toHaveBeenCalled();
  expect(choose('rithmic')).toEqual(['rithmic', 'rithmic']);

  // The lock is set without a `sync`, so the select still takes the event. The refused choice
  // itself puts both selects back and disables the button.
  state.locked = true;
  expect(choose('zirivez')).toEqual(['rithmic', 'rithmic']);
  expect([onChange.mock.calls.length, button.disabled]).toEqual([1, true]);
  state.locked = false;
  // Needed before the click: a disabled button ignores `click()`.
  sync();
  button.click();
  expect(onReconnect).toHaveBeenCalledOnce();
});
