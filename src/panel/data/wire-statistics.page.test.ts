import { expect, test, vi } from 'vitest';
import { createLiveState } from '../../feeds/market-state';
import { $ } from '../../shell/lookup';
import type { DetachedTable } from '../../shell/mode';
import type { SettingsEntry } from '../../shell/settings';
import { choiceLines } from '../../statistics/pdf/dashboard-reading';
import type { DetachedView } from '../../tables-alerts/detached/table-channel';
import type { Panel } from '../panel';
import { wireStatistics } from './wire-statistics';

/**
 * The raw text of each dom.html below statistics, so a dashboard added there joins the test page
 * without a change here.
 */
const statistics = Object.values(
  import.meta.glob<string>('../../statistics/**/dom.html', { query: '?raw', import: 'default', eager: true }),
).join('');
const open = Date.parse('2024-01-08T14:30Z');
const text = (id: string) => $(id)!.textContent;
const click = (id: string) => $(id)!.click();

function choose(id: string, value: string): void {
  const select = $<HTMLSelectElement>(id)!;
  select.value = value;
  select.dispatchEvent(new Event('change'));
}

/** Two hours that rise by a point every minute. */
const minutes = Array.from({ length: 120 }, (_, index) => {
  // All four prices are equal: the first candle stands at 20,000 and the last at 20,119, so the
  // series never falls.
  const c = 20_000 + index;
  return { time: open + index * 60_000, o: c, h: c, l: c, c };
});

function startWindow(detached?: DetachedTable) {
  // What lies inside a template element isn't part of the document, and lookups by id wouldn't
  // find it. Dropping the tags but keeping their content puts the dialogs in the page.
  document.body.innerHTML = statistics.replaceAll(/<\/?template[^>]*>/g, '');
  const market = createLiveState('zirivez');
  market.series.get('1m')!.closed = minutes;
  // Every fifth minute gives 24 candles, at indexes 0, 5 and so on up to 115.
  market.series.get('5m')!.closed = minutes.filter((_, index) => index % 5 === 0);
  const detachedViews = new Map<DetachedTable, DetachedView>();
  const panel = {
    mode: { detached },
    settings: {
      // Restores at once, and for a detached window alone; the main window keeps the default unit
      // of the wiring, 5m.
      add: ({ restore }: SettingsEntry) => detached && restore({ chartFrame: '15m' }),
    },
    // A detached window has no market, so its figures can come only through view.draw.
    displayMarket: () => (detached ? undefined : market),
    detachedViews,
    detachTable: vi.fn(async () => {}),
  };
  wireStatistics(panel as unknown as Panel);
  // The view exists because wireStatistics registers it under 'breakout' in either kind of window.
  return { ...panel, view: detachedViews.get('breakout')! };
}

test('the dashboard shows the live market at once, and an imported file when it has one', async () => {
  const { detachTable } = startWindow();
  click('chart-open-stat-menu');
  click('chart-open-breakout');
  expect([
    $<HTMLDialogElement>('stat-menu-dialog')!.open,
    $<HTMLDialogElement>('breakout-dialog')!.open,
  ]).toEqual([false, true]);
  const live = '17 cassures analysées · 5 min · suivi 30 min · Historique VevozudU chargé';
  // 17 is what the 24 candles leave without the first one and without the last six, which span the
  // 30 minutes of follow-up.
  expect(text('breakout-threshold-status')).toBe(live);
  expect(
    $('breakout-thresholds')!
      .querySelector('tr')!
      .textContent!.split(/\s{2,}/),
  ).toContain('17 / 17');

  choose('breakout-source', 'file');
  await vi.waitFor(() =>
    expect(text('breakout-threshold-status')).toBe('Importe un fichier OHLC 1 minute dans Statistiques.'),
  );
  // One line per minute without a header: the ISO time, then the same price four times.
  const lines = minutes.map(({ time, c }) => `${new Date(time).toISOString()},${c},${c},${c},${c}`);
  const transfer = new DataTransfer();
  transfer.items.add(new File([lines.join('\n')], 'nq.csv'));
  $<HTMLInputElement>('replay-stats-history-file')!.files = transfer.files;
  click('replay-stats-history-load');
  const found = '17 cassures analysées · 5 min · suivi 30 min · nq.csv';
  await vi.waitFor(() => expect(text('breakout-threshold-status')).toBe(found));
  expect(text('replay-stats-history-status')).toContain('nq.csv · du 2024-01-08 au 2024-01-08 · 120 bougies');
  // Prices only rise in this series, so no downward breakout can be found.
  choose('breakout-direction', 'bear');
  expect(text('breakout-threshold-status')).toBe(
    'nq.csv · Aucune cassure avec un suivi complet pour ces réglages.',
  );

  // Another follow-up time means another reading of the file; until it ends there is nothing to
  // export, and the PDF button is off.
  choose('breakout-minutes', '60');
  const button = document.querySelector<HTMLButtonElement>('#breakout-dialog .dashboard-pdf-export')!;
  expect([text('breakout-threshold-status'), button.disabled]).toEqual(['Chargement de l’historique…', true]);
  // Closing during the reading must free the button, and opening again must show the loading text
  // rather than an old result.
  $<HTMLDialogElement>('breakout-dialog')!.close();
  await expect.poll(() => button.disabled).toBe(false);
  click('chart-open-breakout');
  expect(text('breakout-threshold-status')).toBe('Chargement de l’historique…');
  choose('breakout-source', 'live');
  expect(button.disabled).toBe(false);
  // The file holds one-minute candles, which can't be cut into units of five seconds.
  choose('breakout-unit', '5s');
  choose('breakout-source', 'file');
  expect(text('breakout-threshold-status')).toMatch(/^Choisis les données du graphique/);

  click('detach-breakout');
  // The keys are the parameter names that a detached window reads from its address. Period and
  // measure weren't touched above, so they show the defaults.
  expect(detachTable).toHaveBeenCalledWith('breakout', {
    unite: '5s',
    direction: 'bear',
    minutes: '60',
    donnees: 'file',
    periode: 'all',
    mesure: 'points',
  });
});

test('both dashboards take up the kept history by themselves, for the units that it serves', async () => {
  startWindow();
  click('chart-open-stat-menu');
  const sources = ['breakout', 'average-stat'].map(name => $<HTMLSelectElement>(`${name}-source`)!);
  // Nobody chooses a source here: both selects must change to 'file' by themselves.
  await expect.poll(() => sources.map(({ value }) => value)).toEqual(['file', 'file']);
  click('chart-open-breakout');
  await expect.poll(() => text('breakout-threshold-status')).toMatch(/nq\.csv$/);
  const choices = () => choiceLines($('breakout-dialog')!, '.breakout-filters select')[0];
  expect(choices()).toContain('Période Tout · 2024–2024');
  choose('breakout-unit', '5s');
  expect(choices()).toMatch(/Données VevozudU chargé · Suivi/);
  // Back on a unit that the file serves, the status may be caught while still loading, so both
  // texts are accepted.
  choose('breakout-unit', '5m');
  expect(text('breakout-threshold-status')).toMatch(/nq\.csv$|^Chargement/);
});

test('a window of its own follows the main window with the choices of its address', () => {
  const main = startWindow().view;
  // Taken before the second startWindow replaces the document that the main window reads.
  const content = main.answer(-1);
  const address = location.href;
  history.replaceState(null, '', '?unite=2m&direction=bear&minutes=45&mesure=percent');
  const { view } = startWindow('breakout');
  view.start!();
  history.replaceState(null, '', address);
  const chosen = ['unit', 'direction', 'minutes', 'measure'].map(
    name => $<HTMLSelectElement>(`breakout-${name}`)!.value,
  );
  // The address asked for 2m and 45, which aren't among the options: the unit stays at the
  // restored 15m and the minutes at 30. 'bear' and 'percent' exist and are taken.
  expect(chosen).toEqual(['15m', 'bear', '30', 'percent']);
  choose('breakout-unit', '5m');
  choose('breakout-direction', 'bull');
  expect(text('breakout-threshold-status')).toMatch(/^Aucune cassure : le graphique n’a pas de bougies/);
  view.draw(content);
  expect(text('breakout-threshold-status')).toMatch(/^17 cassures analysées/);
});
