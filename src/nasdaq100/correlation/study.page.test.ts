import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Contract } from '../../feeds/types';
import type { Bar } from '../../market-time/types';
import { $ } from '../../shell/lookup';
import { createSettings } from '../../shell/settings';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import markup from './dom.html?raw';
import type { CorrelationContext, RelayComparison } from './sources';
import { setupMarketCorrelation } from './study';

const five = 300_000;
const now = Date.parse('2026-03-05T11:00:20-05:00');
const first = now - 20_000 - 40 * five;
const contract = (root: string): Contract => ({
  id: `CON.F.US.${root}.H26`,
  name: `${root}H6`,
  symbolId: `F.US.${root}`,
  activeContract: true,
  tickSize: 0.25,
  tickValue: 1,
});
const mnq = contract('MNQ');
const contracts = ['MCL', 'MES', 'MGC', 'MYM', 'MNQ'].map(contract);
const closeAt = (index: number) => 1000 * (1 + Math.sin(index * 1.7) / 500);
const primary: Bar[] = Array.from({ length: 40 }, (_, index) => {
  const c = closeAt(index);
  return { time: first + index * five, endTime: first + (index + 1) * five, o: c, h: c, l: c, c };
});

let asked: { contractId: string; startTime: string }[];
let answer: (contractId: string) => Response;
let relay: RelayComparison | undefined;
const context = (more: Partial<CorrelationContext> = {}): CorrelationContext => ({
  token: 'token',
  contracts,
  contract: mnq,
  now,
  unitKey: '5m',
  count: 60,
  replay: false,
  ...more,
});

const history = () => {
  const bars = primary.map(({ time, o, h, l, c }) => ({ t: new Date(time).toISOString(), o, h, l, c, v: 1 }));
  return Response.json({ success: true, bars });
};

async function build(chosen?: string[]) {
  const updated = vi.fn();
  const area = createMemoryArea({
    chartCorrelation: chosen && { enabled: true, selected: chosen, microsVersion: 2 },
  });
  const settings = createSettings(area);
  const study = setupMarketCorrelation({
    $,
    settings,
    update: updated,
    readFallback: (_, { enabled }) => (enabled ? relay : undefined),
  });
  await settings.restore();
  /** Follows the market until everything that it asks for has come. */
  async function settle(more?: Partial<CorrelationContext>) {
    const before = updated.mock.calls.length;
    study.sync(context(more));
    await vi.waitFor(() => expect(updated.mock.calls.length).toBeGreaterThan(before));
    return study.sync(context(more));
  }
  return { study, settle, area };
}

const cells = () =>
  [...$<HTMLTableSectionElement>('chart-correlation-rows')!.rows].map(row =>
    [...row.cells].map(cell => cell.textContent),
  );

beforeEach(() => {
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  // What an earlier test left under way doesn't count.
  const own: typeof asked = [];
  asked = own;
  answer = history;
  relay = undefined;
  vi.stubGlobal('fetch', async (_: string, { body }: RequestInit) => {
    const request = JSON.parse(String(body));
    own.push(request);
    return answer(request.contractId);
  });
});
afterEach(() => void vi.unstubAllGlobals());

test('the chosen contracts are loaded once and compared on closed candles', async () => {
  const { study, settle } = await build(['MES', 'MGC']);
  const synced = await settle();
  expect(asked.map(({ contractId }) => contractId)).toEqual(['CON.F.US.MES.H26', 'CON.F.US.MGC.H26']);
  expect(synced.plot.map(({ label, color }) => [label, color])).toEqual([
    ['MES', '#628fff'],
    ['MGC', '#ffae62'],
  ]);
  expect(synced.study(primary, 5)).toMatchObject({ rows: { length: 2 } });
  expect(cells()[0]).toEqual([
    'MES · MESH6',
    expect.stringMatching(/^[+-]0,\d\d\s% sur 5 min$/),
    expect.stringMatching(/^[+-]0,\d\d\s%$/),
    'Corrélation positive très forte',
    '+1,00',
    '39',
    'Mouvements cohérents',
  ]);
  expect($('chart-correlation-legend')!.children[1].textContent).toMatch(/^MGC · .*r \+1,00$/);
  expect($('chart-correlation-status')!.textContent).toBe('2/2 contrats avec données · 5 min');

  // A minute later only the newest candles are asked for.
  await settle({ now: now + 60_000 });
  expect(Date.parse(asked[2].startTime)).toBe(primary[39].time - 2 * five);
  expect(study.sync(context({ replay: true })).read(primary, 5)).toBeUndefined();
  expect(cells()[0][3]).toBe('Étude de corrélation disponible en direct');
});

test('a limit of requests ends the loading, and the relay steps in', async () => {
  answer = () => new Response('', { status: 429 });
  relay = { connected: false, rows: [], error: 'Connecte VevozudU ou Comptes IBKR pour les comparaisons.' };
  const { study, settle } = await build(['MES', 'MGC']);
  const synced = await settle();
  expect(asked).toHaveLength(1);
  expect(synced.study(primary, 5)).toBeUndefined();
  expect(cells().map(row => row[3])).toEqual([relay.error, relay.error]);
  study.sync(context({ now: now + 60_000 }));
  expect(asked).toHaveLength(1);

  const minutes = primary.flatMap(({ time, c }) =>
    [0, 1, 2, 3, 4].map(index => ({ time: time + index * 60_000, o: c, h: c, l: c, c })),
  );
  relay = { connected: true, rows: [{ symbol: 'MGC', contractName: 'MGCJ6', bars: minutes }] };
  const { rows } = study.sync(context()).study(primary, 5)!;
  expect(rows.map(({ contractName, count }) => [contractName, count])).toEqual([['MGCJ6', 39]]);
});

test('crude oil without candles comes from the large contract', async () => {
  answer = id => (id.includes('MCL') ? Response.json({ success: true, bars: [] }) : history());
  const { settle } = await build(['MCL']);
  const cl = { ...contract('CL'), id: 'CON.F.US.CL.J26', name: 'CLJ6' };
  const mcl = { ...contract('MCL'), id: 'CON.F.US.MCL.J26', name: 'MCLJ6' };
  const synced = await settle({ contracts: [cl, mcl] });
  synced.study(primary, 5);
  expect($('chart-correlation-legend')!.textContent).toMatch(/^MCL · CLJ6 · /);
});

test('the trader chooses up to five contracts in the dialog', async () => {
  const { study, area } = await build();
  const listed = [...contracts, contract('ZN'), contract('ZB'), contract('ENQ')];
  const draw = () => study.sync(context({ contracts: listed, token: undefined }));
  draw();
  $('chart-open-correlation')!.click();
  draw();
  const boxes = () => [...$('chart-correlation-contracts')!.querySelectorAll('input')];
  const extra = $<HTMLSelectElement>('chart-correlation-add')!;
  expect([...extra.options].map(({ value }) => value)).toEqual(['', 'ZN', 'ZB']);
  extra.value = 'ZN';
  extra.dispatchEvent(new Event('change'));
  draw();
  await expect
    .poll(() => area.get('chartCorrelation'))
    .toEqual({
      chartCorrelation: { enabled: false, selected: ['MES', 'MYM', 'MGC', 'MCL', 'ZN'], microsVersion: 2 },
    });
  expect([boxes().length, extra.disabled]).toEqual([5, true]);
  boxes()[0].click();
  draw();
  expect([boxes()[0].checked, boxes()[0].disabled, extra.disabled]).toEqual([false, false, false]);
  // Several choices may come before the next pass.
  for (const box of [...boxes().slice(1, 3), $('chart-correlation-enabled')!]) box.click();
  await expect
    .poll(() => area.get('chartCorrelation'))
    .toMatchObject({ chartCorrelation: { enabled: true, selected: ['MCL', 'ZN'] } });
});
