import { afterEach, expect, test, vi } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { changedMeanwhile } from '../../shell/draft';
import { $ } from '../../shell/lookup';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { setupChartStrategy } from './chart-strategy';
import { createDangers } from './dangers';
import markup from './dom.html?raw';

const key = 'zirivezChartStrategy';
const strategy = {
  name: 'Ma strat',
  quantity: 2,
  mode: 'both',
  buy: [{ join: 'and', type: 'price-level', frame: '5m', threshold: 10, direction: 1 }],
  sell: [],
  biasSelection: {},
  biasEntryEnabled: false,
};

afterEach(() => document.body.replaceChildren());

/** A window with the strategy armed over an account, and what it has told. */
async function armedWindow(held: number) {
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  const area = createMemoryArea({ [key]: { strategy, enabled: true } });
  const state = { series: new Map(), contract: {} } as unknown as MarketState;
  const rung: string[] = [];
  const dangers = createDangers(raised => raised && rung.push(raised));
  const { armedOn } = setupChartStrategy(area, {
    getScope: () =>
      ({ state, accountId: 7, now: 0, label: 'Compte', permitted: true, position: () => held }) as never,
    send: vi.fn(),
    readBias: () => undefined,
    dangers,
    redraw() {},
  });
  const edit = $('chart-strategy-edit')!;
  await vi.waitFor(() => expect(edit.hidden).toBe(false));
  edit.click();
  $('strategy-auto')!.click();
  expect(armedOn()).toBeDefined();
  return { area, armedOn, rung, dangers, status: () => $('strategy-status')!.textContent };
}

test.each([
  ['saves another', { strategy: { ...strategy, quantity: 3 }, enabled: true }, 0],
  ['stops it', { strategy, enabled: false }, 2],
])('the armed strategy is disarmed when another window %s, and says so', async (_, stored, held) => {
  const { area, armedOn, dangers, rung, status } = await armedWindow(held);
  await area.set({ [key]: stored });
  await vi.waitFor(() => expect(armedOn()).toBeUndefined());
  expect($<HTMLInputElement>('chart-strategy-enabled')!.checked).toBe(stored.enabled);
  expect(status()).toBe('Automatisation désactivée : une autre fenêtre a changé la stratégie.');
  expect(dangers.warnings()).toMatchObject([{ text: expect.stringContaining('une autre fenêtre') }]);
  // Only a position that has lost its exit rings.
  expect(rung).toHaveLength(held ? 1 : 0);
});

test('the first save over what another window has changed keeps that and says so; the second one counts', async () => {
  const { area, status } = await armedWindow(0);
  const field = (name: string) =>
    document.querySelector<HTMLInputElement>(`#strategy-form [name="${name}"]`)!;
  field('quantity').value = '5';
  await area.set({ [key]: { strategy: { ...strategy, quantity: 3, name: 'Nouvelle' }, enabled: true } });
  await vi.waitFor(() => expect([field('name').value, field('quantity').value]).toEqual(['Nouvelle', '5']));
  const stored = async () => ((await area.get(key))[key] as { strategy: object }).strategy;
  $('strategy-save')!.click();
  expect([status(), await stored()]).toEqual([
    changedMeanwhile,
    { ...strategy, quantity: 3, name: 'Nouvelle' },
  ]);
  $('strategy-save')!.click();
  await vi.waitFor(async () =>
    expect(await stored()).toEqual({ ...strategy, quantity: 5, name: 'Nouvelle' }),
  );
});
