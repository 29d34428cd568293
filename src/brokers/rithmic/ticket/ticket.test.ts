/*
 * Runs the ticket's routes without a group, on the core of the fixture and with real operations,
 * while a cancellation hangs.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createOperations } from '../../../trading/groups/operations';
import { key, openRithmic, settled } from '../trading/rithmic.fixture';
import { createTicketRoutes } from './ticket';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('behind a cancellation without an answer the ticket still takes a position off, but opens none', async () => {
  const { core, order, rithmic } = await openRithmic();
  await order();
  const operations = createOperations(() => {});
  const { submitRithmicTicket } = createTicketRoutes(core, {
    isReplay: () => false,
    chartSymbol: () => rithmic.mnq,
    groups: {
      inForce: () => false,
      placeGroupedOrder: vi.fn(),
      cancelGroupedOrder: () => false,
      // The kind that the route picks selects the real operation, which is what tells the two
      // orders apart here.
      runBarAction: (kind, work) => operations[kind](work),
    },
  });
  // This promise never settles, so the cancellation is still under way for both orders; awaiting
  // it would hang the test.
  void operations.cancel(() => new Promise(() => {}));
  const send = (side: 'BUY' | 'SELL') =>
    settled(submitRithmicTicket(key, { symbol: rithmic.mnq, side, type: 'MARKET', quantity: 1 }));
  expect([(await send('BUY')).outcome, (await send('SELL')).outcome]).toEqual(['refused', 'accepted']);
});
