import { compareNewsPublication, isFinvizNews } from '../article/order';
import { nasdaqNewsMatches } from '../nasdaq-scope';
import { desktopSources } from '../sources/desktop';
import { publicNewsProviders } from '../sources/feeds/table';
import { serviceProviderCodes } from '../sources/relay/services';
import type { IndexWeights, NewsArticle, RankedArticle } from '../types';
import type { Choice } from '../views/options';

type Providers = Readonly<Record<string, string>>;

/** What the trader has chosen in the section. */
export interface NewsFilter {
  category: string;
  source: string;
  /** The category was changed for the source's sake, and goes back with it. */
  switched?: boolean;
}

const socialPosts = 'Aldvik Korvane · Truth Social';
const priorityCount = 5;
const mostOthers = 40;

function publicLabel(name: string): string {
  if (name === 'Google Finance') return 'Google Finance · via Google Actualités';
  return name === 'Associated Press (AP)' || name === 'AFP' ? `${name} · titres publics / API abonnée` : name;
}

/** The sources on offer, with the providers that the relay announces. */
export function sourceChoices(providers: Providers): Choice[] {
  const announced = Object.entries(providers).filter(([code]) => code !== 'BZ' && code !== 'DOWJONES');
  return [
    ['', 'Toutes les sources'],
    ['ibkr', 'IBKR'],
    ...[...publicNewsProviders].map((name): Choice => [name, publicLabel(name)]),
    ...desktopSources.flatMap(({ choice }) => (choice ? [choice] : [])),
    ['FXMacroData', 'FXMacroData · publications macro'],
    ['ibkr:BZ', 'Benzinga · API IBKR (BZ)'],
    ['ibkr:DOWJONES', 'Dow Jones Institutional · via IBKR'],
    ['Benzinga API', 'Benzinga · API directe'],
    ['EODHD', 'EODHD · News / sentiments'],
    ['Finviz', 'Finviz · Manchettes'],
    ...announced.map(([code, name]): Choice => [`ibkr:${code}`, `IBKR · ${name} (${code})`]),
  ];
}

/** The filter with another source. Social posts seldom name one of the ten companies, so they get their own category. */
export function withSource({ category, switched }: NewsFilter, source: string): NewsFilter {
  if (source !== socialPosts) return { source, category: switched ? 'ndx-top10' : category };
  return category === 'ndx-top10'
    ? { source, category: 'korvane', switched: true }
    : { source, category, switched };
}

/** The test of a chosen source. */
export function isFromSource(source: string, providers: Providers): (row: NewsArticle) => boolean {
  const isRelayed = (row: NewsArticle) => !row.public && !row.licensed;
  if (source === 'ibkr')
    return row => isRelayed(row) && !isFinvizNews(row) && row.sourceKind !== 'economic-release';
  if (source === 'Finviz') return isFinvizNews;
  if (source.startsWith('ibkr:')) {
    const codes =
      source === 'ibkr:DOWJONES'
        ? serviceProviderCodes(providers, 'dowjones')
        : [source.slice('ibkr:'.length)];
    return row => isRelayed(row) && codes.includes(row.provider);
  }
  if (source === 'dowjones') return row => Boolean(row.licensed) && row.provider === 'Dow Jones Newswires';
  return row => !isRelayed(row) && row.provider === source;
}

/** The five best rows of a category, and the others from the latest on. */
export function sectionRows(ranked: readonly RankedArticle[], category: string, weights: IndexWeights) {
  const isNasdaq = category === 'ndx' || category === 'ndx-top10';
  const rows = isNasdaq
    ? ranked.filter(nasdaqNewsMatches(category, weights))
    : ranked.filter(({ categories }) => !category || categories.some(topic => topic === category));
  const others = rows.slice(priorityCount).sort(compareNewsPublication);
  return { top: rows.slice(0, priorityCount), rest: isNasdaq ? others : others.slice(0, mostOthers) };
}
