/*
 * Drives the banner through updates at chosen times and button clicks, then reads back its text
 * and the height it asks for. Each test opens its own banner, because dismissed keys and the
 * chosen row live inside it. A dismissal empties the banner, so the next row appears only after
 * another update.
 */
import { expect, test, vi } from 'vitest';
import { economicChartPublications } from '../chart-economic-alerts';
import { ago, hotPrices, now, story } from '../model/news.fixture';
import { setupChartLiveNews } from './banner';

function openBanner() {
  const root = document.createElement('div');
  const banner = setupChartLiveNews(root, {
    redraw: vi.fn(),
    open: vi.fn(),
    openPublication: vi.fn(),
    // Serves the wake-up delay, and would replace a missing `now`.
    clock: () => now,
  });
  const button = (text: string) =>
    [...root.querySelectorAll('button')].find(({ textContent }) => textContent === text)!;
  return { root, banner, button, title: () => root.querySelector('strong')?.textContent };
}
/**
 * The tags must come back as literal text in the title.
 */
const headlines = [story('Older', 5), story('<b>Newer</b>', 1)];

test('arrows walk in time, a dismissed headline stays away until a replay goes back', () => {
  const { banner, button, title } = openBanner();
  const update = (time: number) => banner.update({ headlines, replay: true, now: time });
  // 76 is the default top of 7, plus 62, plus a gap of 7; the root is outside the document and
  // measures 0, so the fixed height of 62 counts.
  expect([update(now), title(), button('→').disabled]).toEqual([76, '<b>Newer</b>', true]);
  button('←').click();
  update(now + 1000);
  expect(title()).toBe('Older');
  button('×').click();
  update(now + 2000);
  button('×').click();
  expect(update(now + 3000)).toBe(0);
  // In a replay, an earlier time than the last one clears the dismissed keys and the choice.
  update(now);
  expect(title()).toBe('<b>Newer</b>');
  expect(update(ago(-14))).toBe(0);
});

test('the arrows reach every row, and × closes one, also where two countries publish a figure of one name', () => {
  const { banner, button, title } = openBanner();
  const name = () => title()!.replace(/ : .*/, '');
  // Same title and same time: only the currency tells these rows apart, so their keys must differ
  // for the arrows to get past them.
  const rate = (currency: string) => hotPrices(3, { title: 'Unemployment Rate', currency });
  const economy = [rate('USD'), rate('CAD'), hotPrices(3, { title: 'Average Hourly Earnings m/m' })];
  /** The titles on the way in one direction, with the one where it begins. */
  function walk(arrow: string) {
    const seen = [];
    // There are five rows; the bound of nine ends the walk if the arrows get stuck between two of
    // them.
    for (; seen.length < 9; button(arrow).click()) {
      banner.update({ headlines, economy, now });
      seen.push(name());
      if (button(arrow).disabled) break;
    }
    return seen;
  }
  expect(walk('←').at(-1)).toBe('Older');
  const rates = ['USD · Unemployment Rate', 'CAD · Unemployment Rate'];
  const all = ['Older', ...rates, 'USD · Average Hourly Earnings m/m', '<b>Newer</b>'];
  // The three figures share one time, so their order among themselves isn't tested.
  expect(walk('→').toSorted()).toEqual(all.toSorted());

  // No update is needed between these clicks, as an arrow draws its row at once.
  while (!rates.includes(name())) button('←').click();
  const closed = name();
  button('×').click();
  // Closing a row drops the choice, so the walk first returns to the oldest end.
  walk('←');
  expect(walk('→').toSorted()).toEqual(all.filter(text => text !== closed).toSorted());
});

test('a reminder’s card goes before the headlines, and comes back with its result', () => {
  const { root, banner, button, title } = openBanner();
  const reminders = [{ id: `economic:${JSON.stringify(['CPI m/m', 'USD', now])}`, time: now, lead: 5 }];
  const update = (time: number, actual: string | null) =>
    banner.update({
      headlines,
      now: time,
      publications: economicChartPublications(reminders, [{ ...hotPrices(0, { actual }), time: now }], time),
    });
  update(now - 61_000, null);
  expect(root.textContent).toContain('Publication dans 1 min 1 s');
  update(now, null);
  expect(root.textContent).toContain('En attente du résultat');
  button('×').click();
  update(now + 1000, null);
  expect(title()).toBe('<b>Newer</b>');
  // The dismissed key ended in `pending`; the result makes a new key, which the dismissal doesn't
  // cover.
  update(now + 2000, '0.6%');
  expect([root.dataset.phase, root.textContent]).toEqual([
    'released',
    expect.stringContaining('Résultat 0,6%'),
  ]);
  banner.dispose();
});

test('it is measured again when the position’s row comes above it and takes some of its height', () => {
  const { root, banner } = openBanner();
  // Only inside the document does the styled height reach `offsetHeight`.
  document.body.append(root);
  root.style.height = '62px';
  expect(banner.update({ headlines, now })).toBe(76);
  root.style.height = '34px';
  // 30 + 34 + 7 = 71. The headline is unchanged, so only the new top causes a measurement; the old
  // height would give 30 + 62 + 7 = 99.
  expect(banner.update({ headlines, now, top: 30 })).toBe(71);
  root.remove();
  banner.dispose();
});
