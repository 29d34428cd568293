/*
 * Runs the path from archive answer to order draft with scripted answers, then checks the
 * permission to send, the status text and the checks made on a click. The helper passes feeds one
 * answer after another through createUnitSamples, readFindings and draftOrder, and returns
 * findings and draft together. Later tests hand that same pair to isStillCurrent and reviewOf,
 * which need both.
 */
import { expect, test } from 'vitest';
import type { TradeIdeaSnapshot } from '../../journal/review/types';
import { positionSizingDefaults } from '../../journal/sizing/settings';
import { probabilityDefaults } from '../../journal/sizing/trade-probability';
import type { PotAnswer } from '../../recognition/archive/client';
import { selectedTradeProfile } from '../model/analysis-frames';
import { accountOf, contract, long, planOf, sampleOf, scopeOf } from '../model/ideas.fixture';
import { readFindings } from './findings';
import { isStillCurrent, type PresentConditions, reviewOf } from './order-click';
import { draftOrder, type OrderConditions } from './order-draft';
import { createUnitSamples } from './unit-samples';

const profile = selectedTradeProfile(long.durationMs, '1m')!;
const scope = scopeOf();
/**
 * Baseline for the tests: right account, nothing sent, no margin reading. A test overrides just
 * the condition that it is about.
 */
const conditions: OrderConditions = {
  scope,
  isSameScope: true,
  accounts: [accountOf(scope)],
  policy: positionSizingDefaults,
  probabilityPolicy: probabilityDefaults,
  isSent: false,
};

/**
 * The study has no bars, so loaded candles yield no outcomes and the counts come from the scripted
 * answers. The cast is needed because only part of a snapshot is given.
 */
const snapshotOf = (plan = planOf()) =>
  ({
    contract,
    now: 60_000,
    live: true,
    minimumRewardRisk: 1.5,
    sourceFor: () => ({ closed: [{ time: 0, o: 100, h: 102, l: 99, c: 101 }] }),
    analysisFor: () => ({ plan, study: { key: '1m', bars: [] }, archive() {}, journal: () => ({}) }),
  }) as unknown as TradeIdeaSnapshot;

const counted = (wins: number, entered: number) => ({ sample: sampleOf(wins, entered) }) as PotAnswer;

/** One pass of the dialog for each answer of the archive. */
function passes(answers: PotAnswer[], more: Partial<OrderConditions> = {}, snapshot = snapshotOf()) {
  // A copy, because shifting the array that map walks below would make it skip answers.
  const queue = [...answers];
  // One reader serves the whole run: it remembers finished counts per idea object, so a new reader
  // for each pass would lose the retained count.
  const read = createUnitSamples(() => queue.shift()!);
  return answers.map(() => {
    const found = readFindings(long, read(long, profile, snapshot), snapshot, probabilityDefaults, false);
    return { found, draft: draftOrder(found, { ...conditions, ...more }) };
  });
}

test.each([
  [30, 200, false],
  [150, 200, true],
  [5, 10, true],
])(
  '%d targets of %d decide over ten recounts, and nothing is sent before the first count',
  (wins, entered, canSend) => {
    // Ten pairs of a finished count and a pending one. With the pending answer put first below,
    // that makes 21 passes.
    const closes = Array.from({ length: 10 }, (): PotAnswer[] => [counted(wins, entered), { pending: true }]);
    const [first, ...later] = passes([{ pending: true }, ...closes.flat()]);
    expect(first.draft).toMatchObject({
      canSend: false,
      texts: { status: expect.stringMatching(/en cours/) },
    });
    // All 20 later passes must agree: while a recount is pending, the retained count still
    // decides, so the button doesn't flicker.
    expect(later.map(({ draft }) => draft.canSend)).toEqual(Array(20).fill(canSend));
  },
);

test('a first count that never ends holds the order back for its time only', () => {
  // The same pending answer is used twice. Only isLate differs, and it alone lifts the wait.
  const sendable = [false, true].map(isLate => passes([{ pending: true }], { isLate })[0].draft.canSend);
  expect(sendable).toEqual([false, true]);
});

// The cases reach different branches of the status: changed account, order already sent, margin
// not yet read, and a drawdown that was only typed.
test.each<[Partial<OrderConditions>, RegExp]>([
  [{ isSameScope: false }, /Le compte a changé/],
  [{ isSent: true }, /ordres ouverts/],
  [{ scope: { ...scope, provider: 'ibkr', needsMargin: true } }, /marge initiale IBKR/],
  [
    {
      scope: { ...scope, cushion: undefined },
      accounts: [],
      policy: { ...positionSizingDefaults, mode: 'custom', manualAvailableDrawdown: 2000 },
    },
    /Quantité indicative/,
  ],
])('case %# cannot be sent and says why', (more, status) => {
  const [{ draft }] = passes([counted(150, 200)], more);
  expect(draft).toMatchObject({ canSend: false, texts: { status: expect.stringMatching(status) } });
});

/**
 * Opposes the long idea. It serves both as a changed snapshot and as the case that needs a review.
 */
const bearish = snapshotOf(planOf({ direction: -1, label: 'Baissier' }));

// The first row changes nothing and must hold. The second has equal values in a new object, and
// must fail all the same.
test.each<[Partial<PresentConditions>, boolean]>([
  [{}, true],
  [{ idea: { ...long } }, false],
  [{ unit: '5m' }, false],
  [{ snapshot: bearish }, false],
  [{ snapshot: { ...snapshotOf(), minimumRewardRisk: 3 } }, false],
  [{ scope: { ...scope, cushion: 400 } }, false],
  [{ probabilityPolicy: { ...probabilityDefaults, minimum: 36 } }, false],
])('a click is checked again after change %#', (change, holds) => {
  const [{ found, draft }] = passes([counted(150, 200)]);
  const { accounts, policy, probabilityPolicy } = conditions;
  const present = {
    scope,
    accounts,
    policy,
    probabilityPolicy,
    idea: long,
    unit: '1m',
    snapshot: snapshotOf(),
  };
  expect(isStillCurrent(found, draft, { ...present, ...change })).toBe(holds);
});

test('only an order against the bias is reviewed', () => {
  const reviews = [snapshotOf(), bearish].flatMap(snapshot =>
    passes([counted(150, 200)], {}, snapshot).map(({ found, draft }) => reviewOf(found, draft)?.message),
  );
  expect(reviews).toEqual([undefined, 'Le biais baissier s’oppose au Long proposé.']);
});
