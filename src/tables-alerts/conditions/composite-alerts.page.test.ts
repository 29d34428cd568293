import { beforeEach, expect, test, vi } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { $ } from '../../shell/lookup';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { setupCompositeAlerts } from './composite-alerts';
import markup from './dom.html?raw';
import type { CompositeAlertRule } from './types';

const key = 'zirivezCompositeAlerts';
const rule = (id: string, more: object = {}): CompositeAlertRule => ({
  id,
  name: `Règle ${id}`,
  mode: 'both',
  enabled: true,
  conditions: [{ join: 'and', type: 'price-level', frame: '5m', threshold: 10, direction: 1 }],
  ...more,
});

beforeEach(() => {
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
});

const bar = (time: number, c: number) => ({ time, o: c, h: c, l: c, c });
const series = { closed: [bar(0, 9)], revision: 0 };
const state = { series: new Map([['5m', series]]) } as unknown as MarketState;

async function open(area: ReturnType<typeof createMemoryArea>) {
  const onAlert = vi.fn();
  const alerts = setupCompositeAlerts(area, {
    activeStates: () => [state],
    onAlert,
    onEnd: () => {},
    onRulesChanged: () => {},
  });
  const create = $<HTMLButtonElement>('composite-alert-create')!;
  await vi.waitFor(() => expect(create.disabled).toBe(false));
  return { ...alerts, onAlert };
}

const names = () =>
  [...document.querySelectorAll('#composite-alert-list strong')].map(item => item.textContent);
const status = () => $('composite-alert-status')!.textContent;
const button = (text: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent === text)!;
const nameField = () => document.querySelector<HTMLInputElement>('[name=name]')!;

test('a rule is written, refused without a name, and kept in the form while it cannot be stored', async () => {
  const area = createMemoryArea({ [key]: [rule('a'), rule('b', { conditions: [] }), { id: 'c' }] });
  const { pinnedRuleIds } = await open(area);
  expect([names(), pinnedRuleIds()]).toEqual([['Règle a'], ['a']]);

  button('Créer une alerte').click();
  expect(button('Retirer').disabled).toBe(true);
  button('Enregistrer l’alerte').click();
  expect(status()).toBe('Indique un nom pour cette alerte.');
  nameField().value = ' Ouverture ';
  vi.spyOn(area, 'set').mockRejectedValueOnce(new Error('full'));
  button('Enregistrer l’alerte').click();
  await vi.waitFor(() => expect(status()).toBe('Enregistrement impossible. Réessaie.'));
  expect([names(), nameField().form!.hidden]).toEqual([['Règle a'], false]);
  button('Enregistrer l’alerte').click();
  await vi.waitFor(() => expect(nameField().form!.hidden).toBe(true));
  expect(names()).toEqual(['Règle a', 'Ouverture']);
  expect((await area.get(key))[key]).toMatchObject([
    { id: 'a' },
    { name: 'Ouverture', pin: true, enabled: true },
  ]);
});

test('another window changes one rule: it begins anew, the others go on', async () => {
  const area = createMemoryArea({ [key]: [rule('a'), rule('b')] });
  const { observe, onAlert, ruleIds } = await open(area);
  observe(state, 1);
  await area.set({ [key]: [rule('a'), rule('b', { name: 'Autre' }), rule('c', { enabled: false })] });
  series.closed.push(bar(1, 11));
  await vi.waitFor(() => expect(ruleIds().size).toBe(3));
  observe(state, 2);
  expect(onAlert.mock.calls.map(([, { id }]) => id)).toEqual(['a']);

  // This window's own change is made on what the other one stored.
  await area.set({ [key]: [rule('a'), rule('d')] });
  document.querySelector<HTMLInputElement>('#composite-alert-list input')!.click();
  await vi.waitFor(() => expect(names()).toEqual(['Règle a', 'Règle d']));
  await vi.waitFor(async () =>
    expect((await area.get(key))[key]).toMatchObject([{ enabled: false }, { id: 'd' }]),
  );
});
