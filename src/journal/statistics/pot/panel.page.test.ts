/*
 * Drives the POT panel through its real markup, with settings kept in memory and the callbacks
 * mocked. Each test opens a fresh panel, renders moments into it and reads back the texts, the
 * inputs and the chart lines. The study stays pending and empty, so what is checked comes from the
 * panel's own state and not from statistics.
 */
import { expect, test, vi } from 'vitest';
import { createLiveState } from '../../../feeds/market-state';
import type { Contract, LiveMarketState } from '../../../feeds/types';
import { $ } from '../../../shell/lookup';
import { createSettings } from '../../../shell/settings';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import type { BiasStudy } from '../types';
import markup from './dom.html?raw';
import { setupMarketPot } from './panel';

const now = Date.parse('2026-03-05T10:37:20-05:00');
const text = (id: string) => $(`market-pot-${id}`)!.textContent!;
const level = (number: 1 | 2) => $<HTMLInputElement>(`market-pot-price-${number}`)!;
const study: BiasStudy = {
  key: '5m',
  pending: true,
  bars: [],
  averages: [],
  cases: [],
  volatility: [],
  directions: [],
  potCases: [],
};

/**
 * Each call gives a new object, even for the same id. The panel compares markets by identity, so
 * two calls with `MNQ` stand for two markets with one contract.
 */
function marketOf(id: string): LiveMarketState {
  return Object.assign(createLiveState('zirivez'), { contract: { id, tickSize: 0.25 } as Contract });
}

async function openPot(stored: Record<string, unknown> = { enabled: true }) {
  // The template tags are stripped because what a template holds isn't part of the document, and
  // the lookups would miss it.
  document.body.innerHTML = `<canvas id="live-chart"></canvas>${markup.replaceAll(/<\/?template[^>]*>/g, '')}`;
  const area = createMemoryArea({ marketPotSettings: stored });
  const settings = createSettings(area);
  const calls = { refresh: vi.fn(), requestChart: vi.fn(), revealChart: vi.fn() };
  const pot = setupMarketPot({ $, settings, ...calls });
  await settings.restore();
  const render = (state: LiveMarketState, price: number) => pot.render({ state, study, price, now });
  return { pot, render, area, calls };
}

test('a frozen price keeps what the market does, until another market comes', async () => {
  const { pot, render } = await openPot();
  const market = marketOf('MNQ');
  render(market, 100);
  $('market-pot-freeze-price')!.click();
  level(1).value = '106';
  pot.observeRange(market, 98, 109);
  // This range belongs to another object and must be ignored; otherwise the high would be 500 and
  // not 109.
  pot.observeRange(marketOf('MNQ'), 0, 500);
  render(market, 104);
  expect(text('frozen-price')).toBe('Prix figé · 100,00');
  // From 100 to 106 the way is 6, and the high of 109 goes 3 beyond: 1 + 3 / 6 gives 150 %.
  expect(text('touches').replaceAll(/\s/g, ' ')).toBe(
    'TP atteint · Niveau 1 · 106,00 · 150 % du trajet · seuil dépassé de 3,00 pts (max.)',
  );
  expect(pot.activeLevels(market)).toMatchObject([{ price: 106, tag: 'TP POT' }]);

  // A replay of the same contract ends what was frozen and keeps what was typed; another contract keeps neither.
  render(marketOf('MNQ'), 100);
  expect([$('market-pot-frozen-price')!.hidden, level(1).value]).toEqual([true, '106']);
  expect(pot.activeLevels(market)).toEqual([]);
  render(marketOf('MES'), 5000);
  expect(level(1).value).toBe('');
});

test('a level is picked on the chart once; what keeps the levels out is said', async () => {
  const { pot, render, calls } = await openPot();
  const market = marketOf('MNQ');
  const problem = () => {
    render(market, 100);
    return text('selection-status');
  };
  $('market-pot-pick-2')!.click();
  expect([pot.selecting, calls.revealChart.mock.calls.length]).toEqual([true, 1]);
  expect(problem()).toBe('Clique sur le graphique pour choisir le niveau 2.');
  // A click that gives no price must leave the picking on, so that the trader can try again.
  pot.pick(undefined);
  expect(pot.selecting).toBe(true);
  pot.pick(100);
  expect([pot.selecting, level(2).value, problem()]).toEqual([
    ...[false, '100', 'Choisis un niveau différent du dernier prix.'],
  ]);
  // Both levels are now 100, which is the last price as well. The message about equal levels comes
  // first.
  level(1).value = '100';
  expect(problem()).toBe('Choisis deux niveaux distincts.');
  level(1).value = '101';
  level(2).value = '';
  expect(problem()).toBe('');
});

test('the panel opens as it was left, and closing it is kept', async () => {
  const { pot, area } = await openPot({ enabled: true, frame: '15m', horizon: 'time:60' });
  // An hour takes four bars of 15 minutes, while it is shorter than one bar of two hours and asks
  // for none.
  expect([pot.frame, pot.extraBars('15m'), pot.extraBars('2h')]).toEqual(['15m', 4, 0]);
  expect($('market-pot')!.hidden).toBe(false);
  $('market-pot-close')!.click();
  expect([pot.frame, $('market-pot')!.hidden, document.activeElement?.id]).toEqual([
    ...[undefined, true, 'market-pot-enabled'],
  ]);
  // Polled because the settings may reach the storage later than the click.
  await expect
    .poll(() => area.get('marketPotSettings'))
    .toMatchObject({
      marketPotSettings: { enabled: false, frame: '15m', horizon: 'time:60' },
    });
});
