/*
 * Checks what a window says of open positions as accounts come into its view, leave it or are
 * signed out, and what is concluded about a position after a reload. The first two tests change a
 * plain state object and call watches again, since followPositions compares each call with what it
 * remembers from the ones before. What it leaves is gathered in a list that the tests empty as
 * they read. The last test is a table for judgePosition, where each row sets only the position,
 * the last read and the time.
 */
import { expect, test } from 'vitest';
import { isIbkrRisk } from '../accounts/account-key';
import { createDepartures } from '../accounts/departures';
import { endOfLimits } from '../accounts/end-of-limits';
import type { AccountHolding } from '../accounts/types';
import type { StayingWarning } from '../dangers/dangers';
import type { ZirivezPosition } from '../types';
import { followPositions, judgePosition, ordersElsewhere, type Verdict, type Watch } from './watches';

const bare = { contract: 'MNQ', trade: '1', text: 'Long 1 MNQH6', isBare: true };
const stopped = { contract: 'MNQ', trade: '2', text: 'Short 2 MNQH6', isBare: false };
/**
 * Names one trade in one contract, so the table below can tell whether the very position that was
 * to be closed is the one still there.
 */
const toClose = { undone: { contract: 'MNQ', trade: '1', what: 'close' } } as const;
const toStop = { undone: { contract: 'MNQ', trade: '1', what: 'stop' } } as const;
/**
 * The read at 10 000 comes 5 s after the loss that the table assumes, so it counts as newer unless
 * a row sets another time.
 */
const holding = (name: string, ...positions: AccountHolding['positions']): AccountHolding => ({
  name,
  positions,
  hasOrders: false,
  isLimited: false,
  readAt: 10_000,
});

function openWindow() {
  // The callbacks below look into this object at each call, so a test changes the window's world
  // by assigning to it.
  const state = {
    accounts: ['1'],
    held: {} as Record<string, AccountHolding | undefined>,
    told: [] as StayingWarning[],
  };
  const left: Watch[] = [];
  const positions = followPositions({
    watched: () => state.accounts,
    holding: account => state.held[account],
    told: () => state.told,
    leave: watches => void left.push(...watches),
  });
  // Empties the list as it reads, so each check sees only what was left since the one before.
  return { state, positions, texts: () => left.splice(0).map(({ text }) => text) };
}

test('an account left without a stop is named at once, one with a stop only after the session has ended', () => {
  const { state, positions, texts } = openWindow();
  // Accounts 2 and 3 can be read but aren't watched yet, so the first call speaks of account 1
  // alone.
  state.held = { '1': holding('A', bare), '2': holding('B', stopped), '3': holding('C') };
  expect(positions.watches().map(({ isQuiet }) => isQuiet)).toEqual([false]);
  state.accounts = ['2'];
  expect(positions.watches().map(({ isQuiet }) => isQuiet)).toEqual([true]);
  expect(texts()).toEqual([
    'A · Long 1 MNQH6 SANS STOP, sur un compte qui n’est plus affiché. Affiche ce compte pour placer un stop ou fermer.',
  ]);
  state.accounts = ['3'];
  // Account 2 goes out of view here without a word, because its position has a stop.
  expect([positions.watches().map(({ position }) => position), texts()]).toEqual([[{ wasFlat: true }], []]);

  state.accounts = ['1'];
  // Takes account 1 up again, so that it no longer counts as left.
  positions.watches();
  // Another window shows the first account, too, and others on their own.
  const position = { id: 7 } as ZirivezPosition;
  // Only accounts 5 and 6 may add a sentence. Account 1 has one from this window, 4 was flat, the
  // ibkr account isn't with VevozudU and the group has no account. Account 6 comes twice, as a
  // level and as a position, yet is named once.
  const elsewhere: Watch[] = [
    { key: 'a', account: '1', text: '', position: {} },
    { key: 'b', account: '4', text: '', position: { wasFlat: true } },
    { key: 'c', account: 'ibkr:DU1', text: '', position: { wasFlat: false } },
    { key: 'd', account: '5', text: '', position: { wasFlat: false } },
    { key: 'e', account: '6', text: '', level: { contractId: 'MNQ', tag: 'SL1', position } },
    { key: 'f', account: '6', text: '', position: { wasFlat: false } },
    { key: 'group', text: '' },
  ];
  const theirs =
    'sa position, suivie dans une autre fenêtre, reste ouverte chez VevozudU. Ni les TP/SL locaux ni les limites de risque ne la fermeront.';
  expect(positions.atVevozudU(elsewhere, account => `Compte ${account}`)).toEqual([
    'A : ta position reste ouverte chez VevozudU (Long 1 MNQH6).',
    'B : ta position reste ouverte chez VevozudU (Short 2 MNQH6).',
    `Compte 5 : ${theirs}`,
    `Compte 6 : ${theirs}`,
  ]);
  // It can't be read any more, and was open.
  state.held = {};
  // The sign-out runs first and forgets both accounts. As nothing can be read any more, the
  // watches that follow are empty instead of repeating the old holdings.
  expect([positions.signOut(key => key !== '4'), positions.watches()]).toEqual([['1', '2'], []]);
  // Sorted, so the check doesn't depend on the order in which the accounts are left.
  expect(texts().sort()).toEqual([
    'A · Long 1 MNQH6 SANS STOP à la dernière lecture, sur un compte déconnecté.',
    expect.stringMatching(/^B · Position ouverte, et plus aucune/),
  ]);
});

test('an entry under limits in another window is named once, in the words of its own window', () => {
  const { state, positions } = openWindow();
  // No position, only an order under limits: what could be missed is an entry that fills after the
  // window has gone.
  const entry = { ...holding('A'), hasOrders: true, isLimited: true };
  const line = endOfLimits('disconnect', { name: 'A', risk: { active: true }, isOpen: false, mayOpen: true });
  /** What a window reads that signs out, and would say `own` of the account itself. */
  function signsOut(held: AccountHolding, own: string[] = []): string[] {
    state.held = { '1': held };
    const { addGuarded, unwatched } = createDepartures(
      async () => true,
      () => [],
    );
    const elsewhere = positions.watches();
    // The window that signs out is a new one that has read nothing itself, so its sentence can
    // only come from the watches of the other.
    addGuarded(() => [...own, ...openWindow().positions.atVevozudU(elsewhere, () => '')]);
    return unwatched('disconnect');
  }
  // In the second call the window says the same sentence of its own, and it still comes once. That
  // works only while both wordings are equal to the letter.
  expect([signsOut(entry), signsOut(entry, line)]).toEqual([line, line]);
  // Guards the checks around it: with an empty line, they would pass though nothing was said.
  expect(line).toHaveLength(1);
  // Takes away one condition at a time: without the order nothing can open, and without limits
  // nothing ends that guarded it.
  expect([{ hasOrders: false }, { isLimited: false }].flatMap(one => signsOut({ ...entry, ...one }))).toEqual(
    [],
  );

  state.accounts = ['ibkr:DU1', 'rithmic:A'];
  // The second account has another name, so its sentence would show if the filter let it through.
  state.held = { 'ibkr:DU1': entry, 'rithmic:A': { ...entry, name: 'B' } };
  expect(ordersElsewhere(positions.watches(), isIbkrRisk)).toEqual(line);
});

// The loss is at 5000, so 14 000 is 9 s later, when another window may still take the position up,
// and 15 000 is 10 s later, when it is due. An account that looks empty is believed at 36 000, 31
// s after the loss, but not at 5 s, and not while an order may still open something. A close or
// stop that was under way doesn't wait: 5 s after the loss it stands if the same trade in the same
// contract is there, even with a changed text, while another trade or contract leaves it unseen.
test.each<[what: string, Parameters<typeof judgePosition>[0], AccountHolding | undefined, number, Verdict]>([
  ['can’t be read yet', {}, undefined, 14_000, 'unseen'],
  ['can’t be read', {}, undefined, 15_000, 'stands'],
  ['was last read before', {}, { ...holding('A'), readAt: 4999 }, 15_000, 'stands'],
  ['another window may take up', {}, holding('A', stopped), 14_000, 'unseen'],
  ['is still open', {}, holding('A', stopped), 15_000, 'stands'],
  ['doesn’t show, maybe too early', {}, holding('A'), 11_000, 'unseen'],
  ['is gone', {}, { ...holding('A'), readAt: 36_000 }, 36_000, 'over'],
  ['an order may still open', {}, { ...holding('A'), hasOrders: true, readAt: 36_000 }, 36_000, 'unseen'],
  ['was never seen, and can’t be read', { wasFlat: true }, undefined, 90_000, 'unseen'],
  ['has opened since', { wasFlat: true }, holding('A', stopped), 15_000, 'stands'],
  ['was left without a stop', { isBare: true }, undefined, 5000, 'stands'],
  ['was to be closed, and can’t be read', toClose, undefined, 90_000, 'unknown'],
  ['was to get a stop, and lacks it', toStop, holding('A', bare), 10_000, 'stands'],
  ['has got it', toStop, holding('A', { ...bare, isBare: false }), 10_000, 'unseen'],
  ['was to be closed, and is there', toClose, holding('A', bare), 10_000, 'stands'],
  [
    'was to be closed, and has become smaller',
    toClose,
    holding('A', { ...bare, text: '' }),
    10_000,
    'stands',
  ],
  ['was to be closed, and is another now', toClose, holding('A', { ...bare, trade: '3' }), 10_000, 'unseen'],
  ['was to be closed beside another', toClose, holding('A', { ...bare, contract: 'ES' }), 10_000, 'unseen'],
  ['was to be closed, and is gone', toClose, { ...holding('A'), readAt: 36_000 }, 36_000, 'over'],
  ['has got its stop since', { isBare: true }, { ...holding('A', stopped), readAt: 36_000 }, 36_000, 'over'],
  ['waits for the next session', { isSignedOut: true }, undefined, 90_000, 'unseen'],
])('a position that %s, 5 s after the start of the page', (_, position, known, now, verdict) => {
  expect(judgePosition(position, known, 5000, now)).toBe(verdict);
});
