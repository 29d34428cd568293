/*
 * Checks in a real page how lists of arguments and the units of the consensus are drawn again
 * without losing elements, focus or the pressed argument. The tests update one shared container
 * several times and compare its texts, its buttons and the calls to a mocked chart function. The
 * steps within a test build on each other, so their order matters.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ChartChoice, VisualCue } from '../types';
import { createChoiceLists } from './choice-lists';
import { paintConsensusUnits } from './consensus-units';

const container = document.createElement('div');
// The container is emptied and put back into the document, because an element outside it can't
// take the focus.
beforeEach(() => {
  container.replaceChildren();
  document.body.replaceChildren(container);
});

const cue = (title: string): VisualCue => ({ title });
/**
 * Without a visual the argument is expected as plain text and not as a button.
 */
const choice = (key: string, text: string, visual?: ChartChoice['visual']): ChartChoice => ({
  key,
  text,
  visual,
});
const texts = () => [...container.children].map(({ textContent }) => textContent);
const buttons = () => [...container.querySelectorAll('button')];

test('an argument keeps its element, the keyboard and its press while values move and others come', () => {
  const show = vi.fn();
  const lists = createChoiceLists(() => show);
  const first = cue('RSI 55');
  lists.update(container, [choice('rsi', 'RSI 55', first), choice('note', 'Range')]);
  const [rsi] = buttons();
  rsi.focus();
  rsi.click();
  // The press passes the cue on with manual set and true as second argument; the later calls that
  // follow an update pass false.
  expect(show.mock.calls).toEqual([[{ ...first, manual: true }, true]]);
  // Nothing has changed since the press, so a refresh must not call the chart again.
  lists.refresh();
  expect(show).toHaveBeenCalledTimes(1);

  // The RSI moves from first to third place with a new text and cue. It is the second button,
  // because the note between is plain text, and must be the same element as before.
  lists.update(container, [
    choice('ema', 'EMA 20', () => cue('EMA')),
    choice('note', 'Range'),
    choice('rsi', 'RSI 56', cue('RSI 56')),
  ]);
  lists.refresh();
  expect(texts()).toEqual(['EMA 20', 'Range', 'RSI 56']);
  expect([buttons()[1], document.activeElement, rsi.ariaPressed]).toEqual([rsi, rsi, 'true']);
  expect(show).toHaveBeenLastCalledWith({ title: 'RSI 56', manual: true }, false);

  lists.toggle(container, 'rsi');
  expect(show).toHaveBeenLastCalledWith(undefined, false);
});

test('what is spoken wins only where the chart must follow it; an argument that goes takes its picture along', () => {
  const show = vi.fn();
  const lists = createChoiceLists(() => show);
  lists.update(container, [choice('rsi', 'RSI 55', cue('RSI'))]);
  buttons()[0].click();
  // This cue has no fitLevels, so the pressed argument stays on the chart and the count remains 1.
  lists.speaking(cue('Session'));
  expect(show).toHaveBeenCalledTimes(1);
  const fitted = { title: 'Stop', fitLevels: true };
  lists.speaking(fitted);
  expect(show).toHaveBeenLastCalledWith(fitted, false);
  // When the speech ends, the pressed argument returns without another click.
  lists.speaking(undefined);
  expect(show).toHaveBeenLastCalledWith({ title: 'RSI', manual: true }, false);

  // The same key now comes without a visual: the button becomes text, the press is dropped and the
  // chart is cleared.
  lists.update(container, [choice('rsi', 'RSI indisponible')]);
  expect([lists.isPressed, buttons().length, texts()]).toEqual([false, 0, ['RSI indisponible']]);
  expect(show).toHaveBeenLastCalledWith(undefined, false);
});

test('arguments are plain text while no chart shows them, and two of one name are both listed', () => {
  const lists = createChoiceLists(() => undefined);
  // Both entries share the key "a", yet the second update must change only the second of them and
  // remove "b".
  lists.update(container, [choice('a', 'un', cue('un')), choice('a', 'deux'), choice('b', '')]);
  lists.update(container, [choice('a', 'un', cue('un')), choice('a', 'trois')]);
  expect([texts(), buttons().length]).toEqual([['un', 'trois'], 0]);
});

test('the units of the consensus stand from short to long and keep the keyboard', () => {
  const open = vi.fn();
  const unit = (key: string, direction?: number, effective?: number) => ({
    key,
    label: key,
    direction,
    effective,
  });
  // The units are given out of order on purpose; "other" and "tick" are expected after those with
  // a duration.
  const units = ['15m', '1h', 'tick', '5m', 'last-2d', 'other'].map(key => unit(key, 1, 0.125));
  paintConsensusUnits(container, units, open);
  expect(buttons().map(({ dataset }) => dataset.frame)).toEqual([
    '5m',
    '15m',
    '1h',
    'last-2d',
    'other',
    'tick',
  ]);
  const [short] = buttons();
  short.focus();
  // Only 5m changes, to a fall with a share of 0.5, which reads as 50,00 %. Its button must
  // survive with the focus.
  paintConsensusUnits(container, [unit('5m', -1, 0.5), ...units.filter(({ key }) => key !== '5m')], open);
  expect([document.activeElement, short.textContent, short.dataset.direction]).toEqual([
    short,
    '5m ↓ 50,00\u00a0%',
    '-1',
  ]);
  short.click();
  expect(open).toHaveBeenCalledWith('5m', short);

  // Without a function to open units there are no buttons but one line of text, still sorted. A
  // missing direction and a missing share each show a dash.
  paintConsensusUnits(container, [unit('1h', 0, 0.1), unit('5m')]);
  expect(container.textContent).toBe('Unités du consensus · 5m — — · 1h neutre 10,00\u00a0%');
  expect(buttons()).toEqual([]);
  paintConsensusUnits(container, []);
  expect(container.textContent).toBe('');
});
