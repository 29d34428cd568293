/*
 * Builds the dashboards on a page made of their real HTML, removes some parts beforehand and
 * checks that only the spoilt dashboards are reported, while another still opens.
 */
import { expect, test, vi } from 'vitest';
import { $ } from '../../shell/lookup';
import { build } from '../build';
import { createFailedParts } from '../failed-parts';
import type { Panel } from '../panel';
import { dashboardWires } from './wire-dashboards';

/**
 * The HTML is read as plain text when the module loads, so the test follows the pages as they are.
 */
const pages = Object.values(
  import.meta.glob<string>(
    ['../../statistics/**/dom.html', '../../calendar-macro/calendar/reaction/dom.html'],
    { query: '?raw', import: 'default', eager: true },
  ),
).join('');

/** Connects the dashboards of a page that was spoilt before. Gives what the trader is told. */
async function start(spoil: () => void): Promise<string[]> {
  // What lies inside a template element isn't part of the document and no lookup finds it. Without
  // the tags the dialogs become ordinary elements.
  const dialogs = pages.replaceAll(/<\/?template[^>]*>/g, '');
  document.body.innerHTML = `<div id="zirivez-warnings" hidden></div>${dialogs}`;
  spoil();
  const statisticsHistory = {
    statisticsHistory: async () => undefined,
    statisticsHistoryEvents: new EventTarget(),
  };
  // Holds only what the dashboards' wiring reads. In Android mode no dialog is made detachable.
  const panel = { mode: { android: true }, statisticsHistory, displayMarket: () => undefined };
  await build(panel as unknown as Panel, dashboardWires, createFailedParts(panel as unknown as Panel));
  return [...$('zirivez-warnings')!.querySelectorAll('span')].map(line => line.textContent!);
}

test('a dashboard that lacks a part is named and skipped, and the others open', async () => {
  expect(await start(() => {})).toEqual([]);

  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // Each removal hits another lookup: the status line, the option of the archive, the button that
  // opens, and the status of the PDF export.
  const told = await start(() => {
    document.querySelector('#volatility-dialog .stat-status')!.remove();
    document.querySelector('#performance-source [value="nq"]')!.remove();
    $('chart-open-volume-stat')!.remove();
    document.querySelector('#breakout-dialog .dashboard-pdf-status')!.remove();
  });
  const named = told.map(line => /^Les statistiques « (.+) » n’ont pas démarré/.exec(line)?.[1]);
  // The names come in the order in which the dashboards are built, not in the order of the
  // removals. A line with other wording would give undefined here and fail the test.
  expect(named).toEqual(['volatility', 'performance', 'volume-stat', 'breakout']);
  expect(log.mock.calls.join('\n')).toContain('Missing part: .stat-status in #volatility-dialog.');
  log.mockRestore();

  // This dashboard wasn't touched. The dialog must be open right after the click, as nothing is
  // awaited in between.
  $('chart-open-hl-time')!.click();
  expect($<HTMLDialogElement>('hl-time-dialog')!.open).toBe(true);
});
