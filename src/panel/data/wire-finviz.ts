import type { ChartLayer } from '../../chart/types';
import type { NewsArticle } from '../../news/types';
import { setupEventControls } from '../../providers/finviz/chart-events/controls';
import { finvizConnectionState, setupFinvizDialog } from '../../providers/finviz/dialog';
import type { FinvizFeedName, FinvizReading } from '../../providers/finviz/feeds';
import { combineFinvizHeadlines } from '../../providers/finviz/news/merge';
import { type NewsSourceStatus, readFinvizNewsStatus } from '../../providers/finviz/news/status';
import { createQuoteTable } from '../../providers/finviz/quote-table';
import type { FinvizScreenerSnapshot } from '../../providers/finviz/screener';
import { type FinvizSettings, mountFinvizSettings } from '../../providers/finviz/settings';
import { passOrder } from '../../tables-alerts/panel-pass';
import type { Panel } from '../panel';

/** What Finviz gives to the other features of a window. */
export interface PanelFinviz {
  /** The last screener export. */
  screener(): FinvizScreenerSnapshot | undefined;
  /** How a feed stands and what it last brought. */
  read<Name extends FinvizFeedName>(name: Name): FinvizReading<Name>;
  /** The news of the market and of the followed companies, newest first. */
  headlines(): readonly NewsArticle[];
  /** How the news stand, for the list of news sources. */
  newsStatus(): NewsSourceStatus;
  /** The news of companies are wanted, but their pages aren't allowed yet. */
  asksForCompanies(): boolean;
  /** Reads the news again where Finviz is open; asks the trader nothing. */
  rereadNews(): Promise<void>;
  /** Reads the news now; asks the trader first where Finviz isn't open yet. Only a click may lead here. */
  refreshNews(): Promise<void>;
  /** Opens the dialog in which the trader enters his access. */
  open(): void;
  /** The corporate events under the candles, for what is drawn in the chart's place. */
  eventLane: ChartLayer;
}

declare module '../panel' {
  interface Panel {
    /** Absent where the trader can't enter his access. */
    finviz?: PanelFinviz;
  }
}

/** Connects the Finviz data with their dialog, the chart and all who read them. */
export function wireFinviz(panel: Panel): void {
  if (!panel.mode.showProviderLogins) return;
  const events = setupEventControls({
    storage: panel.local,
    settings: panel.settings,
    shownContract: () => panel.displayMarket()?.contract,
    addLayer: layer => panel.chart?.layer(layer),
    showDays: () => panel.chart?.setChartUnit('1d'),
    requestChart: panel.scheduleChartRender,
  });
  panel.onPageHide('finviz events', events.choice.dispose);
  const renderFinvizQuotes = createQuoteTable();
  const headlines = createHeadlines(() => settings);

  const settings = mountFinvizSettings({
    local: panel.local,
    session: panel.session,
    quoteSymbols: events.choice.topTenSymbols,
    eventSymbols: events.symbols,
    changed(what) {
      if (what === 'corporate') panel.scheduleChartRender();
      else if (what === 'quotes') renderFinvizQuotes(settings.read('quotes'), settings.hasAccess());
      else panel.scheduleRender();
      if (what === 'screener') panel.refreshApiData?.();
      if (what === 'news' || what === 'companyNews') panel.news?.sourcesChanged();
    },
  });
  events.start(settings);
  panel.onPageHide('finviz', settings.dispose);
  panel.pass?.add(passOrder.settings, 'finviz news scope', () => {
    const { scope, weights } = panel.news?.companyNewsScope('finviz') ?? {};
    settings.setNewsScope(scope, weights);
  });

  const newsStatus = () =>
    readFinvizNewsStatus(
      settings.read('news'),
      settings.read('companyNews'),
      headlines().length,
      settings.companyNewsStatus(),
      Date.now(),
    );
  const asksForCompanies = () => settings.companyNewsStatus()?.state === 'permission';
  const open = setupFinvizDialog(settings);
  panel.finviz = {
    screener: settings.snapshot,
    read: settings.read,
    headlines,
    newsStatus,
    asksForCompanies,
    rereadNews: settings.refreshNews,
    async refreshNews() {
      const isClosed = ['idle', 'permission', 'rights'].includes(settings.read('news').state);
      const asks = isClosed || asksForCompanies();
      await (asks ? settings.enablePublicNews() : settings.refreshNews());
    },
    open,
    eventLane: events.lane,
  };
  panel.providerConnections?.set('finviz', { open, state: () => finvizConnectionState(settings.snapshot()) });
}

/** Joins the headlines of both news feeds, once for each pair of their readings. */
function createHeadlines(settings: () => FinvizSettings): () => readonly NewsArticle[] {
  let joined: readonly NewsArticle[] = [];
  let sources: unknown[] = [];
  return () => {
    const market = settings().read('news').snapshot;
    const companies = settings().read('companyNews').snapshot;
    if (market !== sources[0] || companies !== sources[1]) {
      sources = [market, companies];
      joined = combineFinvizHeadlines(market, companies);
    }
    return joined;
  };
}
