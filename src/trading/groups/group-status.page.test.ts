import { beforeEach, expect, test } from 'vitest';
import { $ } from '../../shell/lookup';
import accounts from '../accounts/dom.html?raw';
import { refused, unknown } from '../action-result';
import { createGroupStatus } from './group-status';
import { createGroupState } from './linked-group';
import type { GroupContext, LinkedGroup } from './types';

let isReplay = false;
const state = createGroupState();
const listed = ['1', '2'].map(key => ({ key, label: key, available: true }));
const group = { keys: ['1', '2'], connections: {} } as unknown as LinkedGroup;

beforeEach(() => {
  document.body.innerHTML = `${accounts.replaceAll(/<\/?template[^>]*>/g, '')}<p id="multi-trading-status"></p>`;
  isReplay = false;
  state.arm(group);
});

function openStatus() {
  const context = {
    state,
    brokers: [],
    operations: { busy: () => false },
    isReplay: () => isReplay,
    accounts: () => (isReplay ? [] : listed),
  };
  return createGroupStatus(context as unknown as GroupContext, () => {});
}

test.each([
  ['ends an armed group', () => {}, 'Multi-comptes', undefined],
  ['keeps a group whose last result is unknown suspended', state.suspend, 'Multi-comptes · suspendu', group],
])('a replay %s', (_, before, label, left) => {
  const status = openStatus();
  status.sync();
  const { textContent, title } = $('ibkr-chart-accounts')!;
  expect([textContent, title]).toEqual(['2 comptes · direct', 'Un clic envoie sans confirmation à : 1, 2']);
  before();
  isReplay = true;
  status.sync();
  expect($('ibkr-chart-accounts')!.hidden).toBe(true);
  isReplay = false;
  status.sync();
  expect([$('ibkr-multi')!.textContent, state.current()]).toEqual([label, left]);
});

test('only a refusal by a risk rule opens the dialog of the rules', () => {
  const status = openStatus();
  status.show(refused('IBKR répond trop lentement : ordre non envoyé.', { technical: true }));
  expect($('risk-order-block')).toBeNull();
  status.show(refused('Plafond atteint.'));
  expect($('risk-order-block')!.textContent).toContain('Plafond atteint.');
});

test('the line still says that the group is suspended after the answer to a second click', () => {
  const status = openStatus();
  for (const _ of [1, 2]) status.show(unknown('Sans réponse.'));
  expect(status.message()).toEqual({ text: expect.stringContaining('Groupe suspendu'), tone: 'warn' });
});
