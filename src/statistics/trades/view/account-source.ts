/*
 * Adapts the account feed to the source that the statistics view reads. Each read takes one
 * snapshot, and the closures it returns filter, convert and value that same snapshot, so they
 * agree with each other. The feed is called again only to load a trade's chart.
 */
import { openTiles } from '../figures/tiles';
import { summarizeGeometricClosures } from '../returns/geometric';
import type { AccountClosing, AccountFeed } from './feeds';
import type { TradeSource } from './source';

/** The closings of the account that is chosen on the chart. The feed itself keeps to the dates. */
export function accountSource(feed: AccountFeed): TradeSource<AccountClosing> {
  return {
    title: 'VevozudU Stat',
    pageSize: 25,
    read(from, to, month) {
      const { account, accountName, status, trades, equity } = feed.snapshot(from, to, month);
      // Taken from all trades of the snapshot, so choosing one contract doesn't remove the others
      // from the list.
      const contracts = [...new Set(trades?.map(({ contract }) => contract))].sort();
      return {
        owner: account,
        accountName,
        status,
        known: !!trades,
        choices: [['', 'Tous les contrats'], ...contracts.map((name): [string, string] => [name, name])],
        // In points, each trade is copied with its points as the net, which leaves the feed's own
        // object alone. A trade without points gets NaN and is dropped by the last filter instead
        // of counting as zero.
        closings: ({ session, unit }) =>
          (trades ?? [])
            .filter(({ contract }) => !session || contract === session)
            .map(trade => (unit === 'usd' ? trade : { ...trade, net: trade.points ?? Number.NaN }))
            .filter(({ net }) => Number.isFinite(net)),
        // No closings are passed because a live account is refused before they would be read.
        geometric: (_, unit) => summarizeGeometricClosures([], { unit, live: true }),
        beta: () => ({
          ready: false,
          reason:
            'Historique périodique d’équité nette USD et dépôts/retraits du compte réel non disponibles.',
        }),
        openPositions: () => ({
          scope: accountName
            ? `${accountName} · Séance en cours · Drawdown observé pendant la connexion`
            : '',
          tiles: openTiles(equity ?? {}, 'usd'),
        }),
        journal: closing => ({
          source: 'VevozudU',
          scope: account!,
          loadChart: signal => feed.loadTradeChart(closing, account!, signal),
        }),
      };
    },
  };
}
