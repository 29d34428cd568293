import type { ActionResult } from '../action-result';
import { askingFilter, first, openBroker, openWindow, pass, second } from './trading.fixture';
import type { Refusal, ZirivezDraft, ZirivezOrderRequest } from './types';

function randomOf(seed: number): () => number {
  let state = Math.imul(seed + 1, 0x9e3779b1);
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}

/** Nothing is carried out behind these. */
const refusals = [{ status: 429 }, { errorCode: 2 }] as const;
const faults = [
  { status: 500 },
  { status: 408 },
  { errorCode: 6 },
  { answer: 'cut' },
  { answer: 'malformed' },
  { answer: 'silence' },
  { delay: 3000 },
] as const;
const paths = [
  '/Order/place',
  '/Order/place',
  '/Order/cancel',
  '/Position/closeContract',
  '/Order/searchOpen',
];

/** An entry that the trader asked for. Its size is its own, so that the broker's log shows which it was. */
interface Intent {
  size: number;
  account: number;
  results: ActionResult[];
}

/**
 * Two windows click at random on a broker that fails at random, while accounts and sessions change. Gives what the
 * broker's own log and book hold against them, and how the entries ended.
 */
export async function randomRun(seed: number): Promise<{ breaches: string[]; outcomes: string[] }> {
  const random = randomOf(seed);
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)];
  const desk = openBroker({ roundTrip: () => pick([0, 20, 20, 200]) });
  const { broker, world } = desk;
  try {
    const windows = [await openWindow(desk), await openWindow(desk)];
    await windows[0].setRisk(pick([{}, askingFilter, { contracts: 900 }]), first);
    const lag = { listLag: pick([0, 0, 2000]), eventDelay: pick([0, 500]), loseEvents: random() < 0.2 };
    desk.faults.set({ broker: { ...lag, shuffleEvents: true, repeatEvents: random() < 0.3 } });

    const intents: Intent[] = [];
    const staged: (() => void)[] = [];
    let unanswered = 0;
    function track(operation: Promise<ActionResult>, intent?: Intent): void {
      unanswered++;
      void operation.then(result => {
        if (result.text) unanswered--;
        intent?.results.push(result);
      });
    }
    type Window = (typeof windows)[number];
    const send = (w: Window, draft: ZirivezDraft | Refusal) =>
      draft.error === undefined && track(w.chart().send(draft));
    function enter(w: Window): void {
      const intent: Intent = { size: intents.length + 1, account: w.page.account!, results: [] };
      const side = pick(['buy', 'sell'] as const);
      const limit = broker.price() + (side === 'buy' ? -5 : 5);
      const kinds: Partial<ZirivezOrderRequest>[] = [
        {},
        { type: 'limit', limit },
        { tp: 40, sl: 40 },
        { tp: 20, sl: 20, localBracket: true },
      ];
      const draft = w.draft({ side, quantity: intent.size, ...pick(kinds) });
      if (draft.error !== undefined) return;
      intents.push(intent);
      const own = w.chart();
      const confirm = () => track(pick([own, w.chart()]).place(draft), intent);
      // It may be confirmed late, and more than once.
      staged.push(confirm);
      if (random() < 0.7) confirm();
    }
    const steps: ((w: Window) => unknown)[] = [
      enter,
      enter,
      enter,
      () => pick(staged)?.(),
      w => w.page.question?.answer(random() < 0.8),
      w => w.page.question?.answer(true),
      w => send(w, w.chart().prepareManagement('close')),
      w => send(w, w.chart().prepareContractAction(pick(['flatten', 'cancel-all']))),
      () => broker.moveBy(pick([-6, 6])),
      () =>
        desk.faults.set({
          answers: [
            {
              path: pick(paths),
              times: 1,
              ...(random() < 0.25 ? pick(refusals) : { done: random() < 0.5, ...pick(faults) }),
            },
          ],
        }),
      w =>
        Object.assign(
          w.page,
          pick([{ account: first }, { account: second }, { token: world.tokens.issue('demo') }]),
        ),
    ];
    for (let step = 0; step < 30; step++) {
      pick(steps)(pick(windows));
      await pass(pick([0, 5, 30, 300, 700]));
    }
    for (let waited = 0; unanswered && waited < 90; waited++) {
      for (const { page } of windows) page.question?.answer(false);
      await pass(1000);
    }
    await pass(3000);

    const breaches = unanswered ? ['an operation never answered'] : [];
    for (const { size, account, results } of intents) {
      const requests = desk.writes('/Order/place').filter(({ body }) => body.size === size);
      const standing = broker.book.orders.filter(order =>
        requests.some(({ reply }) => reply?.orderId === order.id),
      );
      const said = (outcome: string) => results.filter(result => result.outcome === outcome);
      const announced = said('accepted').length + said('unknown').length;
      if (announced > 1) breaches.push(`entry ${size} left twice`);
      if (standing.length > announced) breaches.push(`entry ${size} stands unannounced`);
      if (standing.length > 1) breaches.push(`entry ${size} stands twice`);
      if (requests.some(({ body }) => body.accountId !== account))
        breaches.push(`entry ${size} went to another account`);
      if (said('accepted').some(({ orderId }) => !standing.some(({ id }) => id === orderId)))
        breaches.push(`entry ${size} was called accepted and isn't in the book`);
    }
    return {
      breaches: breaches.map(text => `seed ${seed}: ${text}`),
      outcomes: intents.flatMap(({ results }) => results.map(({ outcome }) => outcome)),
    };
  } finally {
    desk.close();
  }
}
