/*
 * Runs the news part of the page through its life on a bare button and list: summed up while
 * closed, opened by a click, redrawn with other points, then emptied.
 */
import { expect, test } from 'vitest';
import type { NewsBias, WeighedNews } from '../adjustments/types';
import { createNewsDetails } from './news-details';

const item = (key: string, change: Partial<WeighedNews> = {}): WeighedNews => ({
  key,
  time: Date.parse('2026-03-05T08:30-05:00'),
  title: `Titre ${key}`,
  direction: 1,
  category: 'majorMacro',
  points: 12,
  pointsLabel: '+12',
  ...change,
});
const news = (...items: WeighedNews[]): NewsBias => ({
  points: 12,
  pointsLabel: '+12',
  direction: 1,
  label: 'haussier',
  items,
  ceiling: 35,
});

test('the news of the bias open on demand; fading points leave the rows and the keyboard where they are', () => {
  document.body.innerHTML = '<button hidden></button><ol hidden></ol>';
  const [button, list] = document.body.children as unknown as HTMLElement[];
  const draw = createNewsDetails({
    button,
    list,
    // Stands in for the page's own check: an address that doesn't start with "https:" gives no
    // link, so that row's title becomes a `strong`.
    safeLink: address => (String(address).startsWith('https:') ? String(address) : undefined),
  });
  const cpi = { link: 'https://news.example/cpi', stars: 5, source: 'BLS', signalBasis: 'Surprise CPI' };
  draw(news(item('cpi', cpi), item('<b>x</b>', { link: 'javascript:alert(1)' })));
  expect(button.textContent).toBe('Nouvelles · biais haussier · +12 pts sur le score · plafond 35 pts');
  // A closed list gets no rows, however much news there is.
  expect([list.hidden, list.childElementCount]).toEqual([true, 0]);

  button.click();
  const [first, second] = [...list.children];
  expect(first.textContent).toMatch(
    /^Titre cpi.+ NY · Macro majeure · BLS · Surprise CPI · Importance 5\/5 · \+12 pts sur le score$/,
  );
  expect([second.querySelector('a'), second.querySelector('strong')!.textContent]).toEqual([
    null,
    'Titre <b>x</b>',
  ]);

  first.querySelector('a')!.focus();
  // The second item loses its link here, which changes what its row is made of and has the rows
  // rebuilt. The focus must therefore reach the new link of the same news.
  draw(news(item('cpi', { ...cpi, points: 11.5, pointsLabel: '+11,5' }), item('<b>x</b>')));
  expect(document.activeElement).toBe(list.querySelector('a'));
  expect(list.firstElementChild!.textContent).toContain('+11,5 pts sur le score');

  // Without news the open list closes too, and the button says so to assistive technology.
  draw(undefined);
  expect([button.hidden, list.hidden, button.ariaExpanded]).toEqual([true, true, 'false']);
});
