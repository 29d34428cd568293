import type { Side } from '../src/trading/sides';
import { createJudge } from './judge/judge';
import type { Owner } from './played-time';
import { createStory } from './story';
import type { Court, Follow, Intent, Outcome, Play, Stage, StormWindow } from './types';

/** How often the judge looks, in ms. */
const look = 250;
const names = ['A', 'B'];

/** The windows of a run, as the trader opens and closes them. */
function createWindows({ time, openWindow, closed }: Stage) {
  const windows: StormWindow[] = [];
  const find = (name: string) => windows.find(window => window.name === name && window.owner.alive);
  return {
    windows,
    find,
    async open(name: string): Promise<void> {
      if (find(name)) return;
      const owner: Owner = { alive: true, wallAhead: windows.at(-1)?.owner.wallAhead ?? 0 };
      await time.run(owner, () => void windows.push(openWindow(owner, name)));
    },
    close(name: string): void {
      const window = find(name);
      if (!window) return;
      window.owner.alive = false;
      closed(window.owner);
    },
  };
}

/** Notes what the trader asks for in a window, and the answers. */
function followIn(window: StormWindow, { book, symbol, time, intents }: Stage): Follow {
  return (kind, work, order) => {
    const account = window.account();
    // The broker lives by the true time.
    const held = time.as(time.outside, () => book.position(account, symbol)?.quantity ?? 0);
    const intent: Intent = {
      id: intents.length + 1,
      kind,
      time: time.now(),
      window,
      held,
      shown: window.shown(),
      account,
      order,
      tries: 1,
      results: [],
    };
    intents.push(intent);
    void work(intent).then(result => {
      intent.answeredAt ??= time.now();
      intent.results.push(result);
    });
  };
}

/** The trader puts away each line that he can put away. */
function readLines({ warnings }: StormWindow): void {
  for (const { actions } of warnings()) actions.find(({ label }) => label === 'Compris')?.run();
}

/** Makes what plays runs on a stage: line by line, each after its wait in ms. */
export function playOn(openStage: (at: string) => Stage): Play {
  return async (lines, { tell = false, until = '', look: watch } = {}): Promise<Outcome> => {
    const moment = lines.find(line => line.startsWith('0 at '))?.slice(5);
    const stage = openStage(moment ?? '2026-03-04T20:00');
    const { time, weather } = stage;
    const { windows, find, open, close } = createWindows(stage);
    const court: Court = { ...stage, windows, rules: {} };
    let played = 0;
    try {
      for (const name of names) await open(name);
      const judge = createJudge(court);
      const story = createStory(court);
      async function pass(ms: number): Promise<void> {
        for (const end = time.now() + ms; time.now() < end && !judge.found(until); ) {
          await time.pass(Math.min(look, end - time.now()));
          judge.look();
          if (tell) story.look();
          watch?.(court, played);
        }
      }
      async function setRisk(change: Parameters<StormWindow['setRisk']>[0]): Promise<void> {
        const window = names.map(find).find(Boolean);
        if (window) await time.run(window.owner, () => void window.setRisk(change));
        await pass(50);
      }

      /** What a line may ask for beside the clicks and the weather. */
      const own: Record<string, (words: string[]) => unknown> = {
        at() {},
        /** `clock -90`: the computer's clock is set by so many seconds. */
        clock([seconds]) {
          for (const { owner } of windows) owner.wallAhead += Number(seconds) * 1000;
        },
        /** `busy 4000`: the computer is so busy that a window runs only every so many ms. */
        busy([ms]) {
          for (const { owner } of windows) owner.pace = Number(ms);
        },
        /** `daily 100 block`: a daily loss limit in US dollars. */
        daily([value, action]) {
          court.rules.daily = Number(value);
          court.rules.isOnce = action !== 'block';
          const dailyAction = action === 'block' ? 'liquidate-block' : 'liquidate';
          return setRisk({ daily: { value: Number(value), unit: 'usd' }, dailyAction });
        },
        /** Nothing goes wrong in this run, so nothing may ring. */
        calm() {
          court.rules.isCalm = true;
        },
        /** The trader wants to be asked before he sells against a strong bias. */
        asks: () => setRisk({ biasHorizon: '5m', biasProtectionAction: 'warn' }),
        /** `limit trade 60`: a limit of another kind in US dollars, which closes what is open. */
        limit: ([kind, value]) =>
          setRisk({ [kind]: { value: Number(value), unit: 'usd' }, [`${kind}Action`]: 'liquidate' }),
        /** The limit of VevozudU itself closes what is open, too. */
        mll: () => setRisk({ zirivezMllMode: 'automatic', zirivezMllAction: 'liquidate' }),
        /** `longest 20`: a position may last so many seconds. */
        longest: ([seconds]) => setRisk({ duration: Number(seconds) * 1000 }),
        contracts([most]) {
          court.rules.contracts = Number(most);
          return setRisk({ contracts: Number(most) });
        },
        /** `elsewhere sell 1`: the broker itself changes the position, also while the market is closed. */
        elsewhere([side, size]) {
          const { book, account, symbol } = stage;
          time.as(time.outside, () => {
            const order = {
              account,
              symbol,
              side: side as Side,
              kind: 'market',
              size: Number(size),
            } as const;
            const { id, status } = book.place(order);
            if (status === 'working') book.execute(account, id);
          });
        },
        /** `reject stops`: the exchange turns down what works there; `reject orders` takes all of it. */
        reject([what]) {
          const { book, account } = stage;
          time.as(time.outside, () => {
            for (const { id, stop } of book.openOrders(account))
              if (what === 'orders' || stop !== undefined) book.reject(account, id);
          });
        },
      };
      async function click(who: string, [name, ...words]: string[]): Promise<void> {
        if (name === 'kill' || name === 'reload') close(who);
        if (name === 'open' || name === 'reload') return open(who);
        const window = find(who);
        if (!window) return;
        const run = name === 'reads' ? readLines : () => window.click(name, words, followIn(window, stage));
        await time.run(window.owner, () => run(window));
      }

      await pass(1000);
      for (const line of lines) {
        const [wait, first, ...words] = line.split(' ');
        await pass(Number(wait));
        if (judge.found(until)) break;
        if (tell) story.write(`> ${line}`);
        if (names.includes(first)) await click(first, words);
        else await (own[first] ?? weather[first])(words);
        played++;
      }
      await pass(8000);
      for (let waited = 0; waited < 60 && !until && judge.awaits(); waited++) await pass(1000);
      if (!until) judge.end();
      return { breaches: judge.breaches(), story: story.lines };
    } finally {
      stage.end();
    }
  };
}
