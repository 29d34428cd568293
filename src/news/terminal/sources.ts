/*
 * Decides under which source a row is listed, whether it matches the chosen one, and which sources
 * the menu offers. A row has one source of its own and may also have a relay source, so it can
 * match several choices. The menu and the filter build their keys with the same two functions,
 * which keeps each offered publisher or relay code selectable.
 */
import { isFinvizNews } from '../article/order';
import { ibkrNewsService } from '../sources/relay/services';
import type { NewsArticle } from '../types';
import type { Choice } from '../views/options';

type Providers = Readonly<Record<string, string>>;

/** The sources that are always on offer. */
export const newsTerminalSourceDefaults: readonly Choice[] = [
  ['all', 'Toutes les sources'],
  ['ibkr', 'Tous les flux IBKR'],
  ['benzinga', 'Benzinga · IBKR / API'],
  ['dowjones', 'Dow Jones · IBKR'],
  ['fxmacro', 'FXMacroData'],
  ['eodhd', 'EODHD'],
  ['finviz', 'Finviz'],
  ['other', 'Autres sources connectées'],
];

/**
 * One to 18 characters, starting with a capital letter or a digit; a name with spaces is not a
 * code.
 */
const providerCode = /^[A-Z\d][A-Z\d_-]{0,17}$/;
const unnamed = 'Source non précisée';

/** The source under which a row is listed. */
export function newsTerminalSource(row: NewsArticle, providers: Providers = {}): string {
  const { provider, sourceKind, publisher } = row;
  if (isFinvizNews(row)) return 'finviz';
  // Tested before the service lookup, so this exact provider keeps a publisher key whatever the
  // lookup would answer.
  if (provider === 'Dow Jones Newswires') return `publisher:${provider}`;
  // The name given by the relay comes first, then the names carried by the row.
  const service = ibkrNewsService(provider, providers[provider] ?? row.publisherName ?? publisher);
  if (service === 'benzinga' || sourceKind === 'benzinga-direct' || provider === 'Benzinga API')
    return 'benzinga';
  if (service === 'dowjones') return 'dowjones';
  if (provider === 'FXMacroData' || row.source?.startsWith('FXMacroData')) return 'fxmacro';
  if (provider === 'EODHD' || sourceKind === 'eodhd-news') return 'eodhd';
  return `publisher:${provider || publisher || unnamed}`;
}

/** The provider of the relay through which a row came, as a source. */
function ibkrSource(row: NewsArticle, providers: Providers): string | undefined {
  const { provider } = row;
  // Public and licensed rows are not counted as relayed, even when their provider looks like a
  // code.
  if (row.public || row.licensed || !providerCode.test(provider)) return undefined;
  return provider in providers || row.sourceKind === 'ibkr-news' ? `ibkr:${provider}` : undefined;
}

/** Whether a row belongs to the chosen source. */
export function matchesSource(chosen: string, row: NewsArticle, providers: Providers): boolean {
  if (chosen === 'all') return true;
  // With BZ named Benzinga, a relay story matches benzinga, ibkr and ibkr:BZ alike.
  const [own, relayed] = [newsTerminalSource(row, providers), ibkrSource(row, providers)];
  if (chosen === 'ibkr') return relayed !== undefined;
  return chosen === 'other' ? own.startsWith('publisher:') : chosen === own || chosen === relayed;
}

/** The fixed sources, the relay's providers, the publishers met, and the chosen one even when it has no row. */
export function sourceOptions(rows: readonly NewsArticle[], providers: Providers, chosen: string): Choice[] {
  // Starts from the named providers, so they are on offer before a row of theirs arrives.
  const relayed = new Map(Object.entries(providers).filter(([code]) => providerCode.test(code)));
  const publishers = new Map<string, string>();
  for (const row of rows) {
    const { provider, publisherName } = row;
    // A relayed row adds its code here and no publisher entry, even if its own key starts with
    // publisher:.
    if (ibkrSource(row, providers)) {
      if (!relayed.has(provider)) relayed.set(provider, publisherName ?? provider);
    } else if (!publishers.has(`publisher:${provider}`)) {
      const key = newsTerminalSource(row, providers);
      if (key.startsWith('publisher:'))
        publishers.set(key, publisherName || provider || row.publisher || unnamed);
    }
  }
  // Sorted by label in French order; equal labels fall back to the key, so the order is stable.
  const ibkr = [...relayed]
    .map(([code, name]): Choice => [`ibkr:${code}`, `${name || code} · IBKR (${code})`])
    .sort(([valueA, a], [valueB, b]) => a.localeCompare(b, 'fr') || valueA.localeCompare(valueB));
  const options: Choice[] = [...newsTerminalSourceDefaults, ...ibkr, ...publishers];
  if (options.some(([value]) => value === chosen)) return options;
  // The chosen source goes last with a label made from its key: publisher:Gone becomes Gone, and
  // ibkr:BZ becomes BZ · IBKR.
  return [
    ...options,
    [chosen, chosen.replace(/^publisher:|^ibkr:(.*)/, (_, code) => (code ? `${code} · IBKR` : ''))],
  ];
}
