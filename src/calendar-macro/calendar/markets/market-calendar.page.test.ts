/*
 * Drives the agenda through its real markup, with stub sources and storage in memory. Each call of
 * openAgenda stands for one window; windows that get the same area share their conferences. The
 * second test holds the loads open and ends them by hand to control their order.
 */
import { expect, test, vi } from 'vitest';
import type { StorageArea } from '../../../shell/host';
import { createSettings } from '../../../shell/settings';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import html from './dom.html?raw';
import { setupMarketCalendar } from './market-calendar';

function openAgenda(area: StorageArea, loadEconomy = async () => undefined) {
  const root = document.body.appendChild(document.createElement('div'));
  // The contents of a template element are out of reach for querySelector, so its tags are
  // stripped to make them ordinary elements.
  root.innerHTML = html.replaceAll(/<\/?template[^>]*>/g, '');
  // Looks inside this root only, because several windows with the same ids stand in one document.
  const get = <Kind extends HTMLElement>(id: string) => root.querySelector<Kind>(`#${id}`);
  setupMarketCalendar(
    get,
    { local: area, settings: createSettings(area) },
    {
      economy: () => [],
      earnings: () => [],
      replayTime: () => undefined,
      loadEconomy,
      loadEarnings() {},
    },
  );
  // Nothing is drawn while the dialog is closed. The click also starts the first load.
  get('chart-open-market-calendar')!.click();
  return get;
}

test('a conference that one window adds outlives what another one adds or removes', async () => {
  const area = createMemoryArea();
  const openWindow = () => {
    const get = openAgenda(area);
    const titles = () =>
      [...get('market-calendar-rows')!.querySelectorAll('tr')].map(
        row => /Appel [A-Z]/.exec(row.textContent!)?.[0],
      );
    async function add(title: string): Promise<void> {
      const form = get<HTMLFormElement>('market-calendar-call-form')!;
      const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
      field('title').value = title;
      field('time').value = '2026-03-06T10:00';
      // Unlike submit(), this fires the submit event that the form listens to.
      form.requestSubmit();
      await vi.waitFor(() => expect(titles()).toContain(title));
    }
    return { get, titles, add };
  };
  const [first, second] = [openWindow(), openWindow()];
  await first.add('Appel A');
  await second.add('Appel B');
  await vi.waitFor(() =>
    expect([first.titles(), second.titles()]).toEqual(Array(2).fill(['Appel A', 'Appel B'])),
  );

  // Both conferences have the same time and importance, so the title decides and the first button
  // removes Appel A.
  first.get('market-calendar-rows')!.querySelector('button')!.click();
  await vi.waitFor(() => expect([first.titles(), second.titles()]).toEqual(Array(2).fill(['Appel B'])));
});

test('the end of a load that a later one has replaced is not told as the end of that one', async () => {
  const ends: (() => void)[] = [];
  // Each load waits until its entry in `ends` is called: the first comes from opening the dialog,
  // the second from the month tab.
  const get = openAgenda(createMemoryArea(), () => new Promise(end => ends.push(() => end(undefined))));
  const status = () => get('market-calendar-status')!.textContent;
  get('market-calendar-month')!.click();
  await vi.waitFor(() => expect(ends).toHaveLength(2));
  ends[0]();
  // Lets the replaced load run to its end, so that a wrong message would have been set by now.
  await new Promise(done => setTimeout(done));
  get('market-calendar-sort')!.dispatchEvent(new Event('change'));
  expect(status()).toMatch(/Actualisation…$/);
  ends[1]();
  await vi.waitFor(() => expect(status()).toMatch(/Sources actualisées/));
});
