import type { NewsArticle } from '../types';
import type { Choice } from '../views/options';
import { setupAgencyNews } from './agencies/agency-news';
import { setupCnbcNews } from './cnbc/cnbc-news';
import { setupDowJonesNews } from './dow-jones/dow-jones-news';
import { createPublicNews } from './feeds/public-news';

/** A source that the desktop's own page asks. */
interface DesktopSource<Key extends string> {
  /** Names its list in the hub. */
  key: Key;
  /** How the line of all sources counts its headlines; without it they count among the public publishers. */
  label?: string;
  /** The entry of its own in the choice of sources, where its articles' publishers don't stand there already. */
  choice?: Choice;
  /** Gives the function that asks it again, at a pace of its own. */
  create(
    section: HTMLElement,
    publish: (articles: readonly NewsArticle[]) => void,
  ): () => Promise<unknown> | unknown;
}

const source = <Key extends string>(one: DesktopSource<Key>) => one;

/** All of them, in the order in which the hub joins their lists. */
export const desktopSources = [
  source({
    key: 'dowJones',
    label: 'Dow Jones Newswires',
    choice: ['dowjones', 'Dow Jones Newswires · API'],
    create: setupDowJonesNews,
  }),
  source({ key: 'agencies', label: 'AP/AFP API', create: setupAgencyNews }),
  source({ key: 'cnbc', create: setupCnbcNews }),
  source({ key: 'public', create: (_, publish) => createPublicNews(publish) }),
];
