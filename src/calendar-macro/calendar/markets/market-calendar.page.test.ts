import { expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import html from './dom.html?raw';
import { setupMarketCalendar } from './market-calendar';

test('a conference that one window adds outlives what another one adds or removes', async () => {
  const area = createMemoryArea();
  const openWindow = () => {
    const root = document.body.appendChild(document.createElement('div'));
    root.innerHTML = html.replaceAll(/<\/?template[^>]*>/g, '');
    const get = <Kind extends HTMLElement>(id: string) => root.querySelector<Kind>(`#${id}`);
    setupMarketCalendar(get, area, {
      economy: () => [],
      earnings: () => [],
      replayTime: () => undefined,
      loadEconomy: async () => undefined,
      loadEarnings() {},
    });
    get('chart-open-market-calendar')!.click();
    const titles = () =>
      [...get('market-calendar-rows')!.querySelectorAll('tr')].map(
        row => /Appel [A-Z]/.exec(row.textContent!)?.[0],
      );
    async function add(title: string): Promise<void> {
      const form = get<HTMLFormElement>('market-calendar-call-form')!;
      const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
      field('title').value = title;
      field('time').value = '2026-03-06T10:00';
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

  first.get('market-calendar-rows')!.querySelector('button')!.click();
  await vi.waitFor(() => expect([first.titles(), second.titles()]).toEqual(Array(2).fill(['Appel B'])));
});
