/*
 * Follows one preview through a margin request that the relay refuses and a second that it takes,
 * checking what the ticket says in between.
 */
import { expect, test } from 'vitest';
import { always, openIbkr } from '../ibkr.fixture';
import { orderBody } from '../orders/body';
import { previewOf, previewState, requestPreview } from './manual-order';

test('the ticket waits for a margin from the relay’s answer on, and for none that was refused', async () => {
  const { core, target, price, settled, wait, faults } = await openIbkr();
  const body = orderBody(target, { side: 'BUY', type: 'LMT', quantity: 1, price: price - 50 });
  const preview = previewOf(body, undefined);
  const told = () => previewState(core.accounts.snapshot(), preview);
  // Fails just the first post, so the same request gets through on the second try.
  faults.set({ answers: [{ path: '/ibkr-order', status: 409, times: 1 }] });
  expect((await settled(requestPreview(core, preview, undefined, always))).outcome).toBe('refused');
  // The refusal left the preview without a row id, so it still counts as not asked for.
  expect(told().wait).toBe('Demande d’abord l’aperçu de marge.');
  expect((await settled(requestPreview(core, preview, undefined, always))).outcome).toBe('accepted');
  expect(told().wait).toMatch(/^(Attends l’aperçu de marge de TWS\.|Aperçu demandé)$/);
  await wait(3000);
  expect(told()).toMatchObject({ text: expect.stringContaining('marge initiale Δ'), wait: '' });
});
