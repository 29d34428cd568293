/*
 * Checks against a real DOM that rendering the panel again moves its rows instead of rebuilding
 * them. One row is opened and focused, then the list is reordered, shortened and finally taken
 * away.
 */
import { expect, test } from 'vitest';
import { nqStudyWithHistory } from './history';
import { renderNqStudy } from './panel';
import { nqStudySession } from './sessions';
import { open } from './study.fixture';

test('an opened row stays open and keeps the focus while others come; then the heading gets it', () => {
  const root = document.body.appendChild(Object.assign(document.createElement('details'), { open: true }));
  function show(...variants: string[]) {
    const patterns = variants.map(
      variant =>
        ({ setup: 'Repli', variant, side: 1, state: 'testing', level: 1, triggerTime: open }) as const,
    );
    renderNqStudy(root, nqStudyWithHistory(patterns, open, nqStudySession(open)), { horizon: 15 });
  }
  show('EMA 9', 'SMA 9');
  root.querySelector('details')!.open = true;
  root.querySelector<HTMLElement>('.nq-study-row summary')!.focus();
  // EMA 9 goes from first to third place; its open state and the focus must go with it.
  show('SMA 9', 'EMA 10', 'EMA 9');
  expect([...root.querySelectorAll('details')].map(row => row.open)).toEqual([false, false, true]);
  expect(document.activeElement!.textContent).toBe('Repli EMA 9 · Test en cours');
  // The focused row is gone now, so the focus falls back to the heading.
  show('SMA 9');
  expect(document.activeElement!.className).toBe('nq-study-heading');
  renderNqStudy(root, undefined, { horizon: 15 });
  expect(root.hidden).toBe(true);
});
