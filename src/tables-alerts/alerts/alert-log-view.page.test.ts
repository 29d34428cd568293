/*
 * Runs the view of the alert log against its real markup, with alerts made by hand instead of a
 * live market. Each test sets up the filters, draws entries through `drawAlertLog`, then reads the
 * rows, the status line and the pinned section back from the page. Filters are worked through
 * their own events, so the tests cover the way from a control to both tables. The body is built
 * anew before each test, and setup must follow it, because the view looks its elements up once.
 */
import { beforeEach, expect, test } from 'vitest';
import type { AlertEntry } from '../../feeds/alert-records';
import { $ } from '../../shell/lookup';
import { setupAlertLogFilters } from './alert-log-view';
import markup from './dom.html?raw';

const time = Date.parse('2026-03-06T14:30:00Z');
const entry = (fields: Partial<AlertEntry>): AlertEntry => ({
  time,
  contract: 'MNQH6',
  scope: '5 min',
  name: 'Nouveau high',
  value: '21 000,00',
  ...fields,
});
const rows = (id = 'alert-log') => [...$(id)!.querySelectorAll('tr')];
const status = () => $('alert-log-status')!.textContent;
const set = (id: string, value: string) => {
  const control = $<HTMLInputElement>(id)!;
  control.value = value;
  // Setting a value from a script fires no event, so the one the view listens to is sent by hand:
  // `input` for the search box, `change` for the others.
  control.dispatchEvent(new Event(id.endsWith('search') ? 'input' : 'change'));
};

beforeEach(() => {
  // Content inside a template element is inert and can't be found by id in the document. Dropping
  // only the tags turns it into ordinary elements.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
});

test('the log shows each alert in its row, which stays when others come and when its period ends', () => {
  const view = setupAlertLogFilters();
  const first = entry({});
  view.drawAlertLog([first], 1, 500, { pinned: [] });
  const [row] = rows();
  expect([...row.cells].map(({ textContent }) => textContent?.trim())).toEqual([
    '2026-03-06 09:30',
    '—',
    'MNQH6',
    '5 min',
    'Bull Nouveau high',
    '21 000,00',
  ]);
  // The same entry object is changed in place, as the log does when a period ends. The row must
  // survive that and the new alert above it, with only its end cell filled in.
  first.endTime = time + 60_000;
  view.drawAlertLog([entry({ name: '<b>x</b>' }), first], 700, 500, { pinned: [] });
  expect(rows()[1]).toBe(row);
  expect(row.cells[1].textContent).toBe('2026-03-06 09:31');
  expect(status()).toBe('500 alertes affichées · dernières détections en haut');
});

test('one set of filters rules both tables, and keeps a chosen session that left the log', () => {
  const view = setupAlertLogFilters();
  const rule = entry({ scope: 'Personnalisée', type: 'Alerte personnalisée', frames: ['5 min'] });
  view.drawAlertLog([entry({}), rule, entry({ scope: 'Asia Session' })], 3, 500, { pinned: [rule] });
  set('alert-log-timeframe', '5 min');
  // The plain alert matches by its scope and the custom rule by its `frames`; the Asia Session one
  // falls out, hence 2 of 3.
  expect([status(), $('pinned-alert-count')!.textContent]).toEqual([
    '2 / 3 alertes récentes correspondent aux filtres',
    '1/10',
  ]);
  set('alert-log-timeframe', 'Asia Session');
  // No entry has this scope any more, but the choice stays on offer and goes on filtering, so both
  // tables are empty.
  view.drawAlertLog([entry({})], 4, 500, { pinned: [rule] });
  expect([rows().length, $('pinned-alerts')!.hidden]).toEqual([0, true]);
  expect($<HTMLSelectElement>('alert-log-timeframe')!.value).toBe('Asia Session');
  $('alert-log-reset')!.click();
  expect([rows().length, rows('pinned-alert-log').length]).toEqual([1, 1]);
  set('alert-log-date-from', '2026-03-07T00:00');
  set('alert-log-date-to', '2026-03-06T00:00');
  expect([rows().length, status()]).toEqual([
    0,
    'Vérifie les dates. La fin doit être égale ou postérieure au début.',
  ]);
});

test('news open their article when its address is safe, else their details', () => {
  const news = { type: 'Nouvelle importante', direction: 'neutral', scope: 'Nouvelles' } as const;
  const view = setupAlertLogFilters();
  view.drawAlertLog(
    [
      entry({ ...news, name: 'A', link: 'https://news.example/a' }),
      entry({ ...news, name: 'B', link: 'javascript:alert(1)', value: '' }),
    ],
    2,
    500,
    { pinned: [] },
  );
  expect(rows()[0].querySelector('a')).toMatchObject({
    href: 'https://news.example/a',
    rel: 'noopener noreferrer',
  });
  // The `javascript:` address is refused, so the headline becomes a button that opens the dialog.
  expect(rows()[1].querySelector('a')).toBeNull();
  rows()[1].querySelector('button')!.click();
  expect($<HTMLDialogElement>('alert-news-detail')!.open).toBe(true);
  expect($('alert-news-source')!.textContent).toMatch(/^Source inconnue · 2026-03-06 · 09.*30.* NY$/);
});
