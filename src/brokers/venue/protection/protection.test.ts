/*
 * Exercises protected entries, position brackets, remembered distances and break-even plans
 * against a simulated desk. Each case opens a desk with a position and orders, runs a plan or a
 * submission, and then checks the result or the calls that reached the mocked sender. The expected
 * prices rest on an average of 20_990, a tick of 0.25 and $2 a point.
 */
import { describe, expect, it } from 'vitest';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { accepted, unknown } from '../../../trading/action-result';
import type { BracketLevel } from '../../../trading/targets/types';
import { exit, openDesk } from '../relay-desk.fixture';
import { scopeKey } from '../scope';
import type { BrokerChartContext, RelayEntry } from '../types';
import { ibkrBreakEvenPlan } from './break-even';
import { ibkrManualProtectionPlan, type ManualPlan } from './fields';
import { type BracketPlan, ibkrPositionBracketPlan } from './position-brackets';
import { submitProtectedEntry } from './protected-entry';
import { restoreIbkrPositionProtection, saveIbkrPositionProtection } from './remembered';
import { submitIbkrManualProtection, submitIbkrPositionBrackets } from './send';

/**
 * From the average of 20_990, the target is 30 points away and the stop 10.
 */
const [target, stop] = [exit(11, 'LMT', 21_020), exit(12, 'STP', 20_980)];
const level = (tag: string, value: number, unit: BracketLevel['unit'] = 'points') => ({ tag, value, unit });
const yes = () => true;
/**
 * The cast drops the error branch, so use it only for desks whose position yields a plan.
 */
const planOf = ({ context }: ReturnType<typeof openDesk>) =>
  ibkrPositionBracketPlan(context(), false) as BracketPlan;

describe('an entry with its TP/SL', () => {
  // With both prices null, the reference can only be the quote.
  const sell: RelayEntry = { side: 'SELL', type: 'MKT', quantity: 3, price: null, limit: null };

  async function enter(levels: BracketLevel[], duringQuestion: (world: ReturnType<typeof openDesk>) => void) {
    const world = openDesk(0);
    // The same array must be stored here and passed to the submission below, which compares the
    // two by identity.
    world.desk.entryProtections.set(scopeKey(world.context().scope!), levels);
    // The world changes while the question is open, and the answer is still yes, so only the later
    // checks can stop the entry.
    world.ask.mockImplementation(async () => {
      duringQuestion(world);
      return true;
    });
    await submitProtectedEntry(world.desk, sell, levels, yes);
    return world;
  }

  // The sale is priced from 21_001: 20 ticks give 20_996 and 10 points give 20_991. $100 over 3
  // contracts becomes 67 ticks, or 16.75 points, so both groups share a stop at 21_017.75.
  it('is priced from the quote after the question', async () => {
    const levels = [level('TP1', 20, 'ticks'), level('TP2', 10), level('SL1', 100, 'usd')];
    const { sent } = await enter(levels, ({ moveTo }) => moveTo(21_001));
    expect(sent.place.mock.calls[0][3]).toMatchObject({
      brackets: [
        { quantity: 2, target: 20_996, stop: 21_017.75 },
        { quantity: 1, target: 20_991, stop: 21_017.75 },
      ],
    });
  });

  it.each<[string, Parameters<typeof enter>[1], RegExp]>([
    ['other distances', ({ moveTo }) => moveTo(21_100), /modifié les distances/],
    ['a position', ({ hold }) => hold(1), /a changé/],
    ['another mode', ({ change }) => change({ mode: 'live' }), /a changé/],
    ['no quote', ({ change }) => change({ executionQuote: undefined }), /cotation récente/],
  ])('does not leave with %s after the question', async (_name, change, text) => {
    // A percent level is used because its ticks depend on the quote; fixed ticks would stay the
    // same after the move to 21_100.
    const { sent, told } = await enter([level('SL1', 1, 'percent')], change);
    expect((await told()).text).toMatch(text);
    expect(sent.place).not.toHaveBeenCalled();
  });
});

describe('the distances of a position', () => {
  it('are set in TWS for a micro future, also while one is open', () => {
    const context = { ...openDesk(1).context(), micro: 'MES' } as BrokerChartContext;
    const { error } = ibkrPositionBracketPlan(context, false) as { error?: string };
    expect(error).toBe('Règle les protections de ce microcontrat dans TWS.');
  });

  // 80 ticks are 20 points, so TP1 is 21_010 and TP2 21_020. $60 over 3 contracts is 10 points
  // each, which puts the common stop at 20_980.
  it('pairs the tiers of a bare position', async () => {
    const world = openDesk(3);
    const typed = [level('TP1', 80, 'ticks'), level('TP2', 30), level('SL1', 60, 'usd')];
    await submitIbkrPositionBrackets(world.desk, planOf(world), typed, yes);
    expect(world.sent.setPositionBrackets.mock.calls[0][1]).toEqual([
      { quantity: 2, target: 21_010, stop: 20_980 },
      { quantity: 1, target: 21_020, stop: 20_980 },
    ]);
  });

  // TP1 at 40 points is 21_030 instead of the working 21_020, hence a move. The SL has no order
  // yet and is placed through `protect` at 20_985.
  it('moves the TP, then adds the missing SL', async () => {
    const world = openDesk(2, [target]);
    const result = await submitIbkrPositionBrackets(
      world.desk,
      planOf(world),
      [level('TP1', 40), level('SL1', 5)],
      yes,
    );
    expect(result).toMatchObject({ outcome: 'accepted', text: '#11 déplacé · protégé' });
    expect(world.sent.protect.mock.calls[0][1]).toEqual({ stop: 20_985 });
  });

  // Both levels differ from their orders, so two moves would be due. The first is accepted but not
  // confirmed, and the single call proves that the stop was left alone.
  it('stops after a move that TWS has not confirmed', async () => {
    const world = openDesk(2, [target, stop]);
    world.sent.move.mockResolvedValueOnce(accepted('demandé'));
    const result = await submitIbkrPositionBrackets(
      world.desk,
      planOf(world),
      [level('TP1', 40), level('SL1', 5)],
      yes,
    );
    expect(result).toMatchObject({ completed: true, text: expect.stringMatching(/^demandé · Attends/) });
    expect(world.sent.move).toHaveBeenCalledOnce();
  });

  // The text must keep the finished move in front of the uncertain placement, so the trader knows
  // which half took effect.
  it('tells what was done before an unknown result', async () => {
    const { desk, context, sent } = openDesk(2, [target]);
    sent.protect.mockResolvedValueOnce(unknown('incertain'));
    const plan = ibkrManualProtectionPlan(context()) as ManualPlan;
    expect(await submitIbkrManualProtection(desk, plan, { target: 21_030, stop: 20_970 }, yes)).toMatchObject(
      {
        outcome: 'unknown',
        disarm: true,
        text: '#11 déplacé · incertain',
      },
    );
  });

  // The second save replaces TP1 and adds SL1, but TP2 is locked in that plan and keeps its 25.
  // For the held position TP1 is left out, since 20 points would move the target from its 30,
  // while SL1 matches the working stop. The short position finds nothing saved for its side.
  it('remembers by side, keeps locked rows, and never proposes to move a working level', async () => {
    const area = createMemoryArea();
    const [bare, held] = [planOf(openDesk(2)), planOf(openDesk(2, [target, stop]))];
    await saveIbkrPositionProtection(area, bare, [level('TP1', 15), level('TP2', 25)]);
    await saveIbkrPositionProtection(area, held, [level('TP1', 20), level('SL1', 10)]);
    const restored = (plan: BracketPlan) => restoreIbkrPositionProtection(area, plan, undefined);
    expect(await restored(bare)).toEqual([level('TP1', 20), level('TP2', 25), level('SL1', 10)]);
    expect(await restored(held)).toEqual([level('SL1', 10)]);
    expect(await restored(planOf(openDesk(-2)))).toEqual([]);
  });
});

// The rows without an error expect 20_990.5, two ticks above the average. The others vary one
// order at a time: a quantity of 1 against a position of 2, an order not owned, two stops, and a
// stop already at the break-even price.
it.each([
  [[], undefined],
  [[target], undefined],
  [[target, stop], undefined],
  [[{ ...target, quantity: 1 }], /empêchent d’ajouter/],
  [[{ ...stop, quantity: 1 }], /quantité du stop/],
  [[{ ...stop, owned: false }], /hors du relais/],
  [[stop, { ...stop, id: 13 }], /Plusieurs stops/],
  [[{ ...stop, displayPrice: 20_990.5 }], /protège déjà/],
])('plans break-even over %j', (orders, error) => {
  expect(ibkrBreakEvenPlan(openDesk(2, orders).context(), 2)).toMatchObject(
    error ? { error: expect.stringMatching(error) } : { price: 20_990.5 },
  );
});
