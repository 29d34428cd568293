import { expect, test } from 'vitest';
import type { BrokerView } from '../zirivez/types';
import { androidOrderState, createLastWords, type OrderBarReadings } from './order-bar-state';

const view = { account: { id: 1, canTrade: true }, orders: [], canSend: true } as unknown as BrokerView;

test.each<[Partial<OrderBarReadings>, object]>([
  [{ realized: -0.004 }, { canSend: true, position: 'À plat', realized: expect.stringMatching(/^0,00/) }],
  [{ reviewing: true }, { canSend: false, message: expect.stringMatching(/^Reviens au graphique/) }],
  [{ view: { ...view, orders: undefined, canSend: false } }, { position: '', open: '—' }],
  [{ group: { accounts: 3, busy: true } }, { canSend: false, mode: 'VevozudU · 3 comptes' }],
  [
    { connected: false, view: undefined, replay: { position: 'Long · 1 ct', message: '' } },
    { canSend: true, mode: 'Replay' },
  ],
])(
  'the bar sends only what may leave, and claims no flat account that it has not read (%#)',
  (readings, state) => {
    const usual = { now: 0, connected: true, reviewing: false, status: '', view };
    expect(androidOrderState({ ...usual, ...readings })).toMatchObject(state);
  },
);

test('the report of a group does not hide later news of the account', () => {
  const lastWords = createLastWords();
  expect(lastWords('Compte choisi', 'Groupe accepté')).toBe('Groupe accepté');
  expect(lastWords('SL local touché', 'Groupe accepté')).toBe('SL local touché');
});
