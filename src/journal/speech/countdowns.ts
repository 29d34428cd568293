import { spokenNewsTime } from '../formats';
import type { AnnouncedEvent, JournalAnnouncements } from './types';

const soon = 60_000;

/** The economic events of the next minute that are still to be announced, each once. */
export interface Countdowns {
  /** Takes what comes up at a time; `isChosen` leaves events out. */
  check(announcements: JournalAnnouncements, isChosen?: (event: AnnouncedEvent) => boolean): void;
  /** Something waits that hadn't happened at the last check. */
  readonly waiting: boolean;
  /** The sentences of all that waits, which is then done; nothing when none is still ahead. */
  take(): string | undefined;
  /** Drops what waits, and with `all` also which events were announced. */
  clear(all?: boolean): void;
}

interface Countdown {
  scheduled: number;
  titles: Set<string>;
}

function sentence({ scheduled, titles }: Countdown, now: number): string {
  const seconds = Math.ceil((scheduled - now) / 1000);
  const delay = seconds >= 55 ? 'Dans une minute' : `Dans ${seconds} seconde${seconds > 1 ? 's' : ''}`;
  return `${delay}. ${[...titles].join('. ')}. À ${spokenNewsTime(scheduled)}, heure de New York.`;
}

/** Countdowns to economic events, on the market's time. */
export function createCountdowns(): Countdowns {
  let announced = new Map<string, number>();
  let pending: Countdown[] = [];
  let last: Pick<JournalAnnouncements, 'time' | 'replay'> | undefined;
  const ahead = () => (last ? pending.filter(({ scheduled }) => scheduled > last!.time) : []);

  function clear(all = false): void {
    pending = [];
    if (all) announced = new Map();
  }

  return {
    check({ time, replay, events }, isChosen = () => true) {
      if (last && (last.replay !== replay || (replay && time < last.time))) clear(true);
      last = { time, replay };
      for (const [key, scheduled] of announced) if (scheduled <= time) announced.delete(key);
      const found = new Map<number, Countdown>();
      for (const event of events) {
        const { time: scheduled = 0, currency, title } = event;
        const key = JSON.stringify([scheduled, currency, title]);
        if (!(scheduled > time && scheduled <= time + soon) || announced.has(key) || !isChosen(event))
          continue;
        announced.set(key, scheduled);
        const countdown = found.get(scheduled) ?? { scheduled, titles: new Set() };
        countdown.titles.add(title);
        found.set(scheduled, countdown);
      }
      pending.push(...found.values());
    },
    get waiting() {
      return ahead().length > 0;
    },
    take() {
      const sentences = ahead().map(countdown => sentence(countdown, last!.time));
      pending = [];
      if (!sentences.length) return undefined;
      return `${last!.replay ? 'Replay. ' : ''}Annonce économique. ${sentences.join(' ')}`;
    },
    clear,
  };
}
