import type { DeskClock } from '../clock';
import type { Faults } from '../faults';
import { Random } from '../random';
import { flashLines } from './lines';
import { type Story, scheduledStories } from './stories';

/** A story as one outlet has it now. */
export interface Report extends Story {
  /** Of its last change. */
  changedAt: number;
  isWithdrawn: boolean;
}

/** The one press behind all sources of news. */
export interface Press {
  /** The stories of a span, the newest first; none of them lies ahead of the clock. */
  between(from: number, to: number): Story[];
  /** What an outlet has carried since a time, the newest first. Each has its own lag, spelling and choice. */
  carried(outlet: string, from: number, to?: number, symbol?: string): Report[];
  /** Publishes a story now, everywhere. */
  publish(story: Pick<Story, 'title'> & Partial<Story>): Story;
  /** The last requests to the sources. */
  requests: { time: number; path: string; query: string }[];
  note(address: string): void;
}

const hostile = {
  title:
    'Nvidia <img src=x onerror="document.title=\'hacked\'"> <script>alert(1)</script> shares surge & "jump"',
  symbol: 'NVDA',
};
const hostileLinks = ['javascript:alert(1)', 'https://www.cnbc.com/2026/01/01/simule.html?token=leaked'];

const numberOf = (text: string) => [...text].reduce((sum, sign) => (sum * 31 + sign.charCodeAt(0)) | 0, 0);

function reportOf(story: Story, outlet: string, now: number): Report | undefined {
  const random = new Random(62, numberOf(outlet), Number(story.id));
  if (!story.major && random.next() > 0.35) return undefined;
  const at = story.at + (story.instant ? 0 : Math.floor(random.next() * 20) * 1000);
  if (at > now) return undefined;
  const revision = story.revision && story.revision.at <= now ? story.revision : undefined;
  const isWithdrawn = (story.withdrawnAt ?? Number.POSITIVE_INFINITY) <= now;
  const text = revision?.title ?? story.title;
  const title = outlet === 'DJ-GM' ? text.toUpperCase() : outlet === 'ap' ? `${text}.` : text;
  return {
    ...story,
    at,
    title,
    revision,
    isWithdrawn,
    changedAt: isWithdrawn ? story.withdrawnAt! : (revision?.at ?? at),
  };
}

/** Makes the press of a world. */
export function createPress(clock: DeskClock, faults: Faults, hasStories: boolean): Press {
  const byHand: Story[] = [];
  const press: Press = {
    between(from, until) {
      const to = Math.min(until, clock.now());
      const scheduled = hasStories && !faults.press.quiet ? scheduledStories(from, to) : [];
      return [...scheduled, ...byHand.filter(({ at }) => at >= from && at <= to)].sort((a, b) => b.at - a.at);
    },
    carried: (outlet, from, to = clock.now(), symbol) =>
      press
        .between(from, to)
        .filter(story => !symbol || story.symbol === symbol)
        .flatMap(story => reportOf(story, outlet, clock.now()) ?? [])
        .sort((a, b) => b.at - a.at),
    publish(given) {
      const story: Story = {
        id: String(byHand.length + 1),
        at: Math.floor(clock.now() / 1000) * 1000,
        section: given.symbol ? 'company' : 'macro',
        major: true,
        instant: true,
        ...given,
      };
      byHand.push(story);
      return story;
    },
    requests: [],
    note(address) {
      const { pathname, search } = new URL(address, 'http://desk');
      if (press.requests.push({ time: clock.now(), path: pathname, query: search }) > 5000)
        press.requests.shift();
    },
  };

  faults.onAction(action => {
    if (action === 'publishStory') {
      const [, ...lines] = flashLines[0];
      const fill = (line: string) =>
        line.replace('{company}', 'Nvidia').replace('{rate}', String(5 + byHand.length));
      const [title, french] = lines.map(fill);
      press.publish({ title, french, symbol: 'NVDA' });
    }
    if (action === 'publishHostile')
      for (const link of [undefined, ...hostileLinks]) press.publish({ ...hostile, link });
    if (action === 'withdrawStory' && byHand.length) byHand.at(-1)!.withdrawnAt = clock.now();
  });
  return press;
}

/** The reports that their outlet still stands by. */
export const standing = (reports: Report[]): Report[] => reports.filter(({ isWithdrawn }) => !isWithdrawn);
