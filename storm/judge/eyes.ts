import type { BookOrder } from '../../desk/broker/types';
import type { Court, StormWindow } from '../types';

/** How long the trader may wait for his exit or for a word, in ms, with a little for the way. */
export const patience = 5300;

/** While the end of a danger is on its way, its warning may be gone already. */
const afterglow = 1500;

/** What a warning is about, and what it says of that: either may have changed since it rang. */
const subjectOf = (text: string) => text.split(' : ')[0];
const reasonOf = (text: string) => text.split(' : ')[1] ?? text;

/** What every rule sees of a run, and how it tells of a breach. */
export function openEyes(court: Court) {
  const { book, account, symbol, time } = court;
  const { now } = time;
  const start = now();
  const breaches = new Map<string, string>();
  const since = new Map<string, number>();
  function lasting(danger: string, stands: unknown): number | undefined {
    if (!stands) since.delete(danger);
    else if (!since.has(danger)) since.set(danger, now());
    return since.get(danger);
  }
  const open = (): StormWindow[] => court.windows.filter(({ owner }) => owner.alive);

  /** When each warning that has rung was last seen, by window: its words may change later, and it may be gone for a moment. */
  const rung = new Map<StormWindow, Map<string, number>>();
  /** The last look at a window, and how many alarms it had then. */
  const looks = new Map<StormWindow, { time: number; alarms: number }>();
  let toldAt = Number.NEGATIVE_INFINITY;
  /** The windows whose last word was a danger, and when the last of them ended. */
  const telling = new Set<StormWindow>();
  let silencedAt = Number.NEGATIVE_INFINITY;
  /** A window shows an urgent warning that it has rung, or has done so a moment ago. */
  function isTold(): boolean {
    for (const window of open()) {
      const urgent = window.warnings().filter(({ urgent }) => urgent);
      const rang = window.alarms.map(({ text }) => subjectOf(text));
      const last = looks.get(window) ?? { time: 0, alarms: 0 };
      const seen = rung.get(window) ?? new Map<string, number>();
      // A line may change its words right after it has rung.
      const latest = window.alarms.filter(
        ({ time }, index) => index >= last.alarms || now() - time < afterglow,
      );
      const heard = urgent.filter(
        ({ key, text }) =>
          (seen.get(key) ?? -1) >= Math.min(last.time, now() - afterglow) ||
          rang.includes(subjectOf(text)) ||
          latest.some(({ line, text: said }) => line === key || reasonOf(said) === reasonOf(text)),
      );
      for (const { key } of heard) seen.set(key, now());
      rung.set(window, seen);
      looks.set(window, { time: now(), alarms: window.alarms.length });
      if (heard.length) toldAt = now();
      if (heard.length) telling.add(window);
      else telling.delete(window);
    }
    for (const window of telling)
      if (!window.owner.alive) {
        telling.delete(window);
        silencedAt = now();
      }
    return now() - toldAt < afterglow;
  }
  const dangerous: number[] = [];
  const endanger = () => void dangerous.push(now());
  function breach(rule: string, story: string): void {
    if (!breaches.has(rule))
      breaches.set(rule, `${rule}: ${story}, at ${((now() - start) / 1000).toFixed(1)} s`);
  }

  return {
    court,
    breaches,
    breach,
    now,
    open,
    isTold,
    /** When a window ended that was telling of a danger: the others have their time from then. */
    silencedAt: () => silencedAt,
    /** The contracts that the book holds, below 0 for a short. */
    held: (): number => book.position(account, symbol)?.quantity ?? 0,
    orders: (): BookOrder[] => book.openOrders(account).filter(order => order.symbol === symbol),
    /** Nothing but an exit asked for this order, or the broker's own close placed it. */
    isExit(order: BookOrder): boolean {
      const arrival = court.arrivals.find(({ tag }) => tag !== undefined && tag === order.tag);
      return !arrival || arrival.exits;
    },
    /** Since when something has stood without a break. */
    lasting,
    /** Something is wrong now, whether or not anybody can know. */
    endanger,
    /** Something was wrong at about this time. */
    wasInDanger: (time: number): boolean => dangerous.some(moment => Math.abs(moment - time) <= afterglow),
    /** Whatever has stood since `from` for longer than the patience must be told, for as long as it stands. */
    must(rule: string, from: number | undefined, story: string, limit = patience): void {
      // No page that shows the account, no word: the time counts from when the first of them began to.
      const shown = open().flatMap(
        ({ name, openedAt, account: chosen }) =>
          lasting(`account in ${name} since ${openedAt}`, chosen() === account) ?? [],
      );
      if (from !== undefined) endanger();
      if (from === undefined || !shown.length) return;
      if (now() - Math.max(from, Math.min(...shown)) > limit && !isTold())
        breach(rule, `${story} for ${((now() - from) / 1000).toFixed(1)} s`);
    },
  };
}

/** What a rule works with. */
export type Eyes = ReturnType<typeof openEyes>;
