import type { AnswerFault } from '../../desk/faults';
import { spoiledAnswer } from '../words';
import { account, linkedAccount, type VevozuduWorld } from './world';

/** The lists without which an account isn't known. */
export const lists = ['/Order/searchOpen', '/Position/searchOpen'];
const paths: Record<string, string[]> = {
  lists,
  orders: [lists[0]],
  positions: [lists[1]],
  trades: ['/Trade/search'],
  place: ['/Order/place'],
  cancel: ['/Order/cancel'],
  close: ['/Position/closeContract'],
  'sign-in': ['/Auth/loginKey'],
};

/** What goes wrong at VevozudU and on the way there. Whatever ends by itself says after how many seconds. */
export const weather: Record<string, (world: VevozuduWorld, words: string[]) => void> = {
  /** `fail lists 500 30`: these answers fail for so many seconds. */
  fail({ world: { faults }, time }, [where, how, seconds]) {
    const lasting: AnswerFault[] = paths[where].map(path => ({ path, ...spoiledAnswer(how) }));
    faults.answers.unshift(...lasting);
    time.later(time.outside, Number(seconds) * 1000, () => {
      faults.answers = faults.answers.filter(known => !lasting.includes(known));
    });
  },
  /** `spoil place 500 done`: the next such answer alone; with `done` VevozudU has carried the request out. */
  spoil({ world: { faults } }, [where, how, done]) {
    for (const path of paths[where]) faults.answers.unshift({ path, times: 1, ...spoiledAnswer(how, done) });
  },
  /** The browser sends the next placement twice. */
  repeat({ line }) {
    line.faults.repeats++;
  },
  /** `hubs 10`: no hub can be reached. */
  hubs({ line, time }, [seconds]) {
    line.cut();
    line.faults.hubsDown = true;
    time.later(time.outside, Number(seconds) * 1000, () => {
      line.faults.hubsDown = false;
    });
  },
  /** `mute 20`: the hubs stay open and say nothing. */
  mute: ({ world: { faults }, time }, [seconds]) => lasting(faults.hubs, { silent: true }, seconds, time),
  /** `deaf 20`: no event of the account. */
  deaf: ({ world: { faults }, time }, [seconds]) =>
    lasting(faults.broker, { loseEvents: true }, seconds, time),
  /** `lag 2000`: the lists are so many ms behind from now on. */
  lag({ world: { faults } }, [ms]) {
    faults.broker.listLag = Number(ms);
  },
  /** `slow 1500`: orders wait so many ms for their fill from now on. */
  slow({ world: { faults } }, [ms]) {
    faults.broker.fillDelay = Number(ms);
  },
  /** `parts 1`: so many contracts a fill, half a second apart. */
  parts({ world: { faults } }, [most]) {
    Object.assign(faults.broker, { partialFills: Number(most), fillDelay: Number(most) && 500 });
  },
  /** `events 500`: the account's events come so many ms late, twice and in any order. */
  events({ world: { faults } }, [ms]) {
    Object.assign(faults.broker, { eventDelay: Number(ms), shuffleEvents: true, repeatEvents: true });
  },
  /** `hush 20`: for so many seconds no request about the linked account is answered. */
  hush({ line, time }, [seconds]) {
    line.faults.hushed = linkedAccount;
    time.later(time.outside, Number(seconds) * 1000, () => {
      line.faults.hushed = undefined;
    });
  },
  /** `unlist 15`: VevozudU's list lacks the account for so many seconds. */
  unlist({ broker, time }, [seconds]) {
    broker.setAccount(account, { active: false });
    time.later(time.outside, Number(seconds) * 1000, () => broker.setAccount(account, { active: true }));
  },
  /** VevozudU ends all sessions before their time. */
  'sign-out': ({ world: { tokens } }) => tokens.endAll(),
  way({ line }, [ms]) {
    line.faults.roundTrip = Number(ms);
  },
  /** `price -6`: the market jumps by so many points. */
  price({ broker }, [points]) {
    broker.moveBy(Number(points));
  },
};

function lasting<Group extends object>(
  group: Group,
  change: Partial<Group>,
  seconds: string,
  time: VevozuduWorld['time'],
): void {
  const before = Object.fromEntries(Object.keys(change).map(name => [name, group[name as keyof Group]]));
  Object.assign(group, change);
  time.later(time.outside, Number(seconds) * 1000, () => Object.assign(group, before));
}
