/*
 * Checks that the card holds an offer as first shown and sends it only under unchanged conditions.
 * The helper builds a card over a mutable world: a test changes the world, then either reconciles
 * the card or asks a pending order whether it still stands. Margin answers and receipts wait in
 * lists until a test settles them.
 */
import { expect, test, vi } from 'vitest';
import type { TradeIdeaSnapshot } from '../../journal/review/types';
import { probabilityDefaults } from '../../journal/sizing/trade-probability';
import type { MarginAnswer, TradeIdeaScope } from '../accounts/types';
import type { IdeaReceipt, IdeaSending } from '../sending/sender';
import { createCard } from './card';
import type { WatchProposal } from './types';

// The fake proposals carry no prices or arguments, so the functions that would describe them are
// replaced.
vi.mock('./offer-texts', () => ({ offerSteps: () => [], offerPrices: () => 'prix' }));

function watch({ needsMargin = false, exploratory = false } = {}) {
  // The card compares the journal state by identity, so the scope and each snapshot must share
  // this object.
  const [state, contract] = [{}, { id: 'NQ' }];
  const scope = { key: 'one', state } as TradeIdeaScope;
  const world = { id: 'a', suggested: 2, scope, frames: ['5m'], policy: probabilityDefaults, now: 0 };
  const margins: ((answer: MarginAnswer) => void)[] = [];
  const sendings: (IdeaSending & { end(receipt: IdeaReceipt): void })[] = [];
  const card = createCard({
    snapshot: () => ({ state, contract, now: 0 }) as TradeIdeaSnapshot,
    now: () => world.now,
    scan({ now, selectedFrames }, scope) {
      const { id, suggested } = world;
      const found = {
        id,
        key: '5m',
        scope,
        contract,
        sizing: { suggested, needsMargin },
        qualification: { exploratory },
      };
      // The candidate exists before 300,000 ms, with the 5m unit selected and under account "one".
      // Changing one of these makes it vanish.
      const isFound = now < 300_000 && selectedFrames?.includes('5m') && scope?.key === 'one';
      return { candidate: isFound ? (found as WatchProposal) : undefined, status: 'Scan.' };
    },
    policy: () => world.policy,
    frames: () => world.frames,
    margin: () => new Promise(answer => margins.push(answer)),
    sender: {
      sending: false,
      submitted: () => false,
      account: () => ({ scope: world.scope, accounts: [] }),
      // Stays pending until the test calls end, which keeps the order on its way.
      send: sending => new Promise(end => sendings.push({ ...sending, end })),
    },
    draw() {},
  });
  // Switching on comes first: it finds the offer, and without an offer the details can't open.
  card.switchTo(true);
  card.show(true);
  const after = (change: Partial<typeof world>) => {
    Object.assign(world, change);
    card.reconcile();
    const { offer, staleReason } = card.state();
    return offer && `${offer.id} ${offer.quantity}${staleReason ? ' stale' : ''}`;
  };
  return { world, card, after, margins, sendings };
}

test('an offer stays as it was shown until the trader lets it go', () => {
  const { card, after } = watch();
  // The offer of 2 ignores a suggestion of 3, goes stale at 1, recovers at 2 and goes stale again
  // when another signal replaces it.
  expect([{ suggested: 3 }, { suggested: 1 }, { suggested: 2 }, { id: 'b' }].map(after)).toEqual([
    'a 2',
    'a 2 stale',
    'a 2',
    'a 2 stale',
  ]);
  card.analyseAgain();
  expect([after({}), card.state().open]).toEqual(['b 2', true]);
  card.dismiss();
  expect(after({})).toBeUndefined();
  card.analyseAgain();
  // The offer belongs to the 5m unit, so it is dropped rather than marked stale once that unit is
  // deselected.
  expect([after({}), after({ frames: ['1m'] })]).toEqual(['b 2', undefined]);
});

test('the margin is asked once and caps the offer', async () => {
  const { card, after, margins } = watch({ needsMargin: true });
  expect([after({}), card.state().status, margins.length]).toEqual([
    undefined,
    'Vérification de la marge IBKR…',
    1,
  ]);
  // Two contracts are suggested and the margin allows one, so one is offered. Nothing reconciles
  // the card here: the answer itself must do it.
  margins[0]({ maximum: 1 });
  await vi.waitFor(() => expect(card.state().offer?.quantity).toBe(1));
});

test.each([
  ['another signal', { id: 'b' }],
  ['a smaller size', { suggested: 1 }],
  ['a signal that ran out between two passes', { now: 300_000 }],
  ['another account', { scope: { key: 'two' } as TradeIdeaScope }],
])('%s stops the order, before the click and on its way', async (_, change) => {
  const early = watch();
  // The card isn't reconciled, so it still shows a sendable offer and the check inside send has to
  // refuse it.
  Object.assign(early.world, change);
  await early.card.send();
  expect(early.sendings).toEqual([]);

  const { world, card, sendings } = watch();
  // The call runs up to the sender before it first waits, so the order is already in the list on
  // the next line.
  void card.send();
  expect(sendings[0].still()).toBe(true);
  Object.assign(world, change);
  expect(sendings[0].still()).toBe(false);
});

test('another probability policy calls the order back', () => {
  const { world, card, sendings } = watch();
  void card.send();
  // A new object with another minimum: the policy is compared by content.
  world.policy = { ...probabilityDefaults, minimum: 40 };
  expect(sendings[0].still()).toBe(false);
});

test('an exploratory offer is reviewed, holds still meanwhile and leaves once', async () => {
  const { card, after, sendings } = watch({ exploratory: true });
  const sent = card.send();
  // This second click and the dismissal after it must both be ignored while the first order is
  // pending.
  void card.send();
  card.dismiss();
  expect([after({}), sendings[0].review?.mode]).toEqual(['a 2', 'warn']);
  sendings[0].end({ text: 'Transmis.', locked: true });
  await sent;
  // Refused because the receipt is locked; its text stays as the status while the details are
  // open.
  await card.send();
  expect([sendings.length, card.state().status]).toEqual([1, 'Transmis.']);
});
