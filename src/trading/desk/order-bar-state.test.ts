/*
 * Checks what the phone's order bar shows and allows, and which status message it picks. The first
 * test feeds single readings into the state. The other two run messages through createLastWords,
 * whose memory of earlier lines decides what counts as new.
 */
import { expect, test } from 'vitest';
import type { BrokerView } from '../zirivez/types';
import type { Message } from './message-line';
import { androidOrderState, createLastWords, type OrderBarReadings } from './order-bar-state';

const view = { account: { id: 1, canTrade: true }, orders: [], canSend: true } as unknown as BrokerView;

test.each<[Partial<OrderBarReadings>, object]>([
  [{ realized: -0.004 }, { canSend: true, position: 'À plat', realized: expect.stringMatching(/^0,00/) }],
  [{ reviewing: true }, { canSend: false, message: expect.stringMatching(/^Reviens au graphique/) }],
  [{ view: { ...view, orders: undefined, canSend: false } }, { position: '', open: '—' }],
  [{ view: { ...view, maybeOpen: true } }, { position: '', open: '—' }],
  [
    { group: { accounts: 3 }, view: { ...view, canSend: false } },
    { canSend: true, mode: 'VevozudU · 3 comptes' },
  ],
  [
    { connected: false, view: undefined, replay: { position: 'Long · 1 ct', message: '' } },
    { canSend: true, mode: 'Replay' },
  ],
])(
  'the bar sends only what may leave, and claims no flat account that it has not read (%#)',
  (readings, state) => {
    const usual = { now: 0, connected: true, reviewing: false, status: { text: '', at: 0 }, view };
    expect(androidOrderState({ ...usual, ...readings })).toMatchObject(state);
  },
);

test('the report of a group does not hide later news of the account', () => {
  const lastWords = createLastWords();
  const group = { text: 'Groupe accepté' };
  expect(lastWords(1, { text: 'Compte choisi' }, group)).toEqual({ text: 'Groupe accepté', at: 1 });
  // The group's message is the same object as before, so only the account's line counts as new.
  expect(lastWords(2, { text: 'SL local touché' }, group)).toEqual({ text: 'SL local touché', at: 2 });
});

test('while the account can’t be read, the answer to the trader’s last action stays, however often he tries', () => {
  const lastWords = createLastWords();
  const bar = (now: number, said: Message, startedAt: number) => {
    const { message, tone } = androidOrderState({
      now,
      connected: true,
      reviewing: false,
      status: lastWords(now, said, { text: '' }),
      view: { ...view, canSend: false, startedAt },
    });
    return { text: message, tone };
  };
  // Makes a new object each time, because messages are compared by identity and not by their text.
  const failed = (): Message => ({ text: 'VevozudU ne répond pas.', tone: 'warn' });
  const first = failed();
  expect([bar(10, first, 5), bar(30, first, 5)]).toEqual([first, first]);
  // The failure was said at 10, before this start at 40, so it no longer answers anything; said
  // anew at 60, it shows again.
  expect(bar(50, first, 40)).toEqual({ text: 'Synchronisation du compte…' });
  expect(bar(60, failed(), 40)).toEqual(first);
});
