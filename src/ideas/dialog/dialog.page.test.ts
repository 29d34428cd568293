/*
 * Drives the dialog through its page elements, from an offered idea to the order that leaves.
 * openOn builds the page, fakes the accounts, the archive and the storage, and waits for a
 * favourable verdict, so that the tests start from a finished analysis. They then act by clicks,
 * change events, storage writes and new snapshots, and read the page back. Polling is needed
 * because the editor is imported on the first opening and answers come later.
 */
import { expect, test, vi } from 'vitest';
import type { TradeIdeaSnapshot } from '../../journal/review/types';
import { positionSizingDefaults } from '../../journal/sizing/settings';
import type { EntryOrder } from '../../journal/trade/types';
import type { PotAnswer } from '../../recognition/archive/client';
import { withLock } from '../../shell/locks';
import { $ } from '../../shell/lookup';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { accepted } from '../../trading/action-result';
import type { IdeaAccounts, TradeIdeaScope } from '../accounts/types';
import { accountOf, contract, long, planOf, sampleOf, scopeOf } from '../model/ideas.fixture';
import { createIdeaSender } from '../sending/sender';
import { setupTradeIdeas } from './dialog';
import markup from './dom.html?raw';

const part = (name: string) => $<HTMLSelectElement>(`trade-idea-${name}`)!;
const text = (name: string) => part(name).textContent;

async function openOn(
  idea = long,
  account: Partial<TradeIdeaScope> = {},
  margin = vi.fn<IdeaAccounts['margin']>(),
) {
  // The template tags are stripped so that their content becomes ordinary elements that a lookup
  // can find.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  const scope = scopeOf({ equity: 500_000, cushion: 20_000, ...account });
  const storage = createMemoryArea();
  const sendBracket = vi.fn<IdeaAccounts['sendBracket']>(async () => accepted('Envoyé.'));
  const accounts = {
    tradeIdeaOrderScope: () => scope,
    readPositionSizingAccounts: () => [accountOf(scope)],
    sendBracket,
  };
  const dialog = setupTradeIdeas({
    get: $,
    storage,
    refresh() {},
    sender: createIdeaSender({
      accounts,
      review: async () => true,
      entryPolicyFor: () => undefined,
      changed() {},
    }),
    margin,
    sizingPolicy: () => positionSizingDefaults,
    archive: {
      historicalPot: () => ({ sample: sampleOf(90, 100) }) as PotAnswer,
      historicalPotStatus: () => '',
      historicalCriteria: () => '',
    },
    canSpeak: true,
  });
  const snapshot = {
    contract,
    now: 900_000,
    live: true,
    minimumRewardRisk: 1.5,
    sourceFor: () => ({ closed: [{ time: 0, o: 100, h: 102, l: 99, c: 101 }] }),
    analysisFor: () => ({ plan: planOf(), study: { key: '1m' }, journal: () => ({}) }),
  } as unknown as TradeIdeaSnapshot;
  // The snapshot has to come first: prepare does nothing without a contract.
  dialog.update(snapshot);
  dialog.prepare(idea);
  await expect.poll(() => text('verdict')).toMatch(/favorable/);
  return { dialog, snapshot, storage, sendBracket };
}

test('a proposal leaves once, as it is shown and within the previewed margin', async () => {
  // The idea asks for 3 contracts and the margin allows 2, so both the draft and the order sent
  // must say 2.
  const margin = vi.fn(async () => ({ maximum: 2 }));
  const { sendBracket } = await openOn(
    { ...long, quantity: 3 },
    { provider: 'ibkr', needsMargin: true },
    margin,
  );
  await expect
    .poll(() => text('order-draft'))
    .toMatch(/Achat limite · 2 contrats · 100,00 · TP 120,00 · SL 90,00/);
  // The second click comes before the first send has been seen to end; the list of calls below
  // must still hold a single order.
  part('order-send').click();
  part('order-send').click();
  await expect.poll(() => text('order-status')).toBe('Envoyé.');
  // Analysing again must not open the way to a second send of the same proposal.
  part('analyze').click();
  expect(part('order-send').disabled).toBe(true);
  expect(sendBracket.mock.calls.map(([, order]) => order)).toEqual([
    { side: 1, entry: 100, stop: 90, target: 120, quantity: 2, type: 'limit' },
  ]);
});

test('a change by hand turns a market entry into a limit, and another contract forgets the idea', async () => {
  const entryPolicy = { allowed: true } as EntryOrder;
  const { dialog, snapshot, storage } = await openOn({
    ...long,
    orderType: 'market',
    marketImmediate: true,
    entryPolicy,
  });
  // What is read late, or stored anew by another window, is no change while it says the same.
  await storage.set({ tradeIdeaAnalysisFrames: dialog.frames() });
  // A turn of the event loop gives the storage listeners time to start, and taking the lock of
  // that name then waits for a holder to finish, so that a late effect would show in the check
  // that follows.
  await new Promise(resolve => setTimeout(resolve));
  await withLock('stored tradeIdeaAnalysisFrames', () => {});
  expect(text('order-draft')).toMatch(/au marché/);
  part('order-quantity').value = '1';
  // Setting a value from code fires no event, so the change is dispatched by hand.
  part('order-quantity').dispatchEvent(new Event('change'));
  expect([text('order-draft'), text('order-status')].join()).toMatch(/limite · 1 contrat .*marché retirée/);
  dialog.update({ ...snapshot, contract: { ...snapshot.contract, id: 'NQ' } });
  expect([part('result').hidden, part('order-send').disabled, dialog.analysis()]).toEqual([
    true,
    true,
    undefined,
  ]);
});

test('the saved list and the policy follow other windows', async () => {
  const { dialog, storage } = await openOn();
  await expect.poll(() => part('save').disabled).toBe(false);
  // Written as if from another window, and not awaited. The list must end up with that idea and
  // the one saved by the click, hence 2 children.
  void storage.set({
    tradeIdeas: [{ ...long, id: 'other', stop: 91 }],
    tradeIdeaProbabilityPolicy: { minimum: 95 },
  });
  part('save').click();
  await expect.poll(() => $('trade-ideas-list')!.children.length).toBe(2);
  await expect.poll(() => dialog.probabilityPolicy().minimum).toBe(95);
  expect([part('save').disabled, part('order-send').disabled]).toEqual([true, true]);
});
