/*
 * Makes up the scheduled stories of the press from three sources: random stories in slots of three
 * minutes, economic releases, and the results and ratings of companies. A day is drafted as a
 * whole, numbered and cached, and a query then cuts its span out of the days it touches. Slot
 * stories are seeded by their slot number, so their content does not depend on the order of calls.
 * Results are not sorted by time; the press does that.
 */
import { calendarDay, inNewYork, minute } from '../../src/market-time/time/clock';
import { type Company, companies, ratingsOf, timedResults } from '../providers/finviz-companies';
import { type Release, releasesBetween } from '../providers/releases';
import { Random } from '../random';
import { companyLines, flashLines, type Line, marketLines, type Section } from './lines';

/** Something that the simulated press reports. */
export interface Story {
  /** Digits only. */
  id: string;
  /**
   * In milliseconds, before an outlet's own lag is added.
   */
  at: number;
  title: string;
  /**
   * Releases, results and ratings have none, so AFP and the French feeds leave them out.
   */
  french?: string;
  section: Section;
  symbol?: string;
  /** Every wire and the large publishers carry it. */
  major?: boolean;
  /** Published by hand: it is everywhere at once. */
  instant?: boolean;
  /** In place of each outlet's own. */
  link?: string;
  revision?: { at: number; title: string };
  /**
   * From this time on most outlets drop the story, while the AP and AFP answers list it as
   * canceled.
   */
  withdrawnAt?: number;
}

type Draft = Omit<Story, 'id'>;

/**
 * Must divide a calendar day evenly, or the slot numbers of a day would not be whole.
 */
const step = 3 * minute;
const heavy = [...companies].sort((a, b) => b.weight - a.weight).slice(0, 12);

/** A company as the press calls it. */
function pressName({ name }: Company): string {
  // Cuts the legal ending and all that follows it: "EXAMPLE.COM INC" becomes "EXAMPLE", then
  // "Example".
  const short = name.replace(/(,? (INC|CORP|CMN|CL|CAP|PLC|CORPORATION|PLATFORMS)|\.COM)\b.*$/, '');
  return short.toLowerCase().replace(/\b\w/g, letter => letter.toUpperCase());
}

/** Every second slot is a flash. The figures differ, so that a title seldom comes twice. */
function slotStory(slot: number): Draft {
  // The draws depend on their order. Adding or removing one changes every later choice of the
  // slot.
  const random = new Random(61, slot);
  const isFlash = slot % 2 === 0;
  const lines: readonly Line[] = isFlash ? flashLines : random.next() < 0.4 ? companyLines : marketLines;
  const [section, english, french] = lines[Math.floor(random.next() * lines.length)];
  const among = isFlash ? heavy.slice(0, 5) : random.next() < 0.6 ? heavy : companies;
  const company = section === 'company' ? among[Math.floor(random.next() * among.length)] : undefined;
  // Runs from 12 to 49 and serves all the gaps: 23 gives $23, 23, and a rate of 2.3 in English or
  // 2,3 in French.
  const count = 12 + Math.floor(random.next() * 38);
  const fill = (text: string, point: string) =>
    text
      .replace('{company}', company ? pressName(company) : '')
      .replace('{dollars}', () => `$${count}`)
      .replace('{count}', String(count))
      .replace('{rate}', (count / 10).toFixed(1).replace('.', point));
  // Falls in the first two minutes of the slot, on a whole second.
  const at = slot * step + Math.floor(random.next() * 120) * 1000;
  const title = fill(english, '.');
  // A story is withdrawn below 0.04 and revised from there to 0.12, never both. A flash gets 1 and
  // so keeps its title and stays.
  const fate = isFlash ? 1 : random.next();
  return {
    at,
    title,
    french: fill(french, ','),
    section,
    symbol: company?.symbol,
    major: isFlash,
    ...(fate < 0.04 && { withdrawnAt: at + 5 * minute }),
    ...(fate >= 0.04 && fate < 0.12 && { revision: { at: at + 4 * minute, title: `${title}, update` } }),
  };
}

/**
 * A release above low impact needs its currency here, since unpacking a missing entry throws.
 */
const places: Record<string, [name: string, section: Section]> = {
  USD: ['US', 'macro'],
  CAD: ['Canada', 'canada'],
  EUR: ['Euro zone', 'europe'],
  JPY: ['Japan', 'asia'],
  CNY: ['China', 'asia'],
};

function releaseStories({ series, time, actual, consensus }: Release): Draft[] {
  if (series.impact === 'Low') return [];
  const [place, section] = places[series.currency];
  const name = `${place} ${series.title.replace('Non-Farm Payrolls Change', 'nonfarm payrolls').replace('Unemployment Claims', 'jobless claims')}`;
  const unit = series.unit.startsWith('%') ? '%' : /thousand/i.test(series.unit) ? 'K' : '';
  // With 250 against 240 in thousands, this reads "250K vs 240K expected", and the follow-up 93
  // seconds later says "higher than expected". Only the first is major, so an outlet may skip the
  // second.
  const figures = {
    at: time + 2000,
    title: `${name} ${actual}${unit} vs ${consensus}${unit} expected`,
    section,
    major: true,
  };
  const side = actual > consensus ? 'higher than' : actual < consensus ? 'lower than' : 'as';
  return [figures, { at: time + 95_000, title: `${name} comes in ${side} expected`, section }];
}

function companyStories(company: Company, day: number): Draft[] {
  const about = { section: 'company', symbol: company.symbol, major: company.weight >= 2 } as const;
  const name = pressName(company);
  const results = timedResults(company, day, day).flatMap(({ at, reported, estimate }) => {
    // Meeting the estimate exactly counts as a beat.
    const beats = reported >= estimate;
    const figures = `EPS $${reported.toFixed(2)} vs $${estimate.toFixed(2)} expected`;
    // Guidance follows the result, except where the company's place is a multiple of four: there a
    // beat comes with a cut and a miss with a raise.
    return [
      {
        ...about,
        at: at + 3000,
        title: `${name} ${beats ? 'beats' : 'misses'} earnings estimates, ${figures}`,
      },
      {
        ...about,
        at: at + 4 * minute,
        title: `${name} ${beats === (company.place % 4 > 0) ? 'raises' : 'cuts'} full-year guidance`,
      },
    ];
  });
  // The place staggers the ratings by minutes after seven: place 15 gives 7:15.
  const at = inNewYork(day, 7 * 60 + company.place);
  const [rating] = ratingsOf(company, at);
  if (rating?.date !== day) return results;
  const { firm, action, grades, targets } = rating;
  // A second grade means a change, as in "upgrades X to Buy from Hold"; with one grade the firm
  // reiterates it.
  const deed = grades[1]
    ? `${action.toLowerCase()}s ${name} to ${grades[1]} from ${grades[0]}`
    : `reiterates ${grades[0]} on ${name}`;
  return [...results, { ...about, at, title: `${firm} ${deed}, price target $${targets.at(-1)}` }];
}

/**
 * Callers receive the cached story objects themselves, so changing one would change it for all
 * later queries.
 */
const days = new Map<number, Story[]>();

function storiesOfDay(day: number): Story[] {
  if (!days.has(day)) {
    const drafts = [
      ...Array.from({ length: calendarDay / step }, (_, index) => slotStory(day / step + index)),
      ...releasesBetween(day, day + calendarDay - 1).flatMap(releaseStories),
      ...companies.flatMap(company => companyStories(company, day)),
    ];
    // The id joins the day's number and the place in the list: day 20000, place 5 gives 200000005.
    // Places must stay below 10,000 to keep days apart. Reordering the sources changes the ids,
    // and with them each outlet's lag and choice.
    const stories = drafts.map((draft, place) => ({
      ...draft,
      id: String((day / calendarDay) * 10_000 + place),
    }));
    days.set(day, stories);
  }
  return days.get(day)!;
}

/** What the press reports between two times, fixed by the clock; it agrees with the releases, results and ratings. */
export function scheduledStories(from: number, to: number): Story[] {
  const stories: Story[] = [];
  // Starts at the beginning of the first day, so a span across midnight visits both days.
  for (let day = Math.floor(from / calendarDay) * calendarDay; day <= to; day += calendarDay)
    stories.push(...storiesOfDay(day).filter(({ at }) => at >= from && at <= to));
  return stories;
}
