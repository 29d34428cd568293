/*
 * Builds the table of feature areas that the panel wires after its first ones, each name paired
 * with the function that connects that area to the panel. The order of the entries is part of the
 * contract, because a wire may read at once what an earlier one left on the panel. wireJournal,
 * for instance, copies panel.nqArchive while it runs, and wireJournalTrade returns without doing
 * anything unless panel.journal and panel.journalChoices are already set. So a new entry belongs
 * below whatever it reads directly, while things it looks up later in a callback may come after
 * it. Names that are not whole numbers keep their written order in an object.
 */
import { wireExecutions } from './brokers/wire-executions';
import { wireOptions } from './brokers/wire-options';
import { wireOrderJournal } from './brokers/wire-order-journal';
import type { Wires } from './build';
import { wireQuickViews } from './chart/wire-quick-views';
import { wireViewport } from './chart/wire-viewport';
import { wireArchive } from './data/wire-archive';
import { wireCalendar } from './data/wire-calendar';
import { wireEarnings } from './data/wire-earnings';
import { wireEodhd } from './data/wire-eodhd';
import { wireFxMacro } from './data/wire-fxmacro';
import { wireNasdaq100 } from './data/wire-nasdaq100';
import { wireStatistics } from './data/wire-statistics';
import { wireIdeas } from './ideas/wire-ideas';
import { wireConfirmation } from './journal/wire-confirmation';
import { wireJournal } from './journal/wire-journal';
import { wireJournalGrades } from './journal/wire-journal-grades';
import { wireJournalLogs } from './journal/wire-journal-logs';
import { wireJournalPanel } from './journal/wire-journal-panel';
import { wireJournalReasons } from './journal/wire-journal-reasons';
import { wireJournalSpeech } from './journal/wire-journal-speech';
import { wireJournalStatistics } from './journal/wire-journal-statistics';
import { wireJournalTrade } from './journal/wire-journal-trade';
import { wireMiniCharts } from './market/wire-mini-charts';
import { wireStockHistory } from './market/wire-stock-history';
import { wireNews } from './news/wire-news';
import { wireNewsJournal } from './news/wire-news-journal';
import { wireNewsSubscriptions } from './news/wire-news-subscriptions';
import { wireNewsTab } from './news/wire-news-tab';
import { wireForecast } from './recognition/wire-forecast';
import { wireModelAnalysis } from './recognition/wire-model-analysis';
import { wireNqStudy } from './recognition/wire-nq-study';
import { wireRecognition } from './recognition/wire-recognition';
import { wireReplay } from './replay/wire-replay';
import { wireReplayDialog } from './replay/wire-replay-dialog';
import { wireReplayOrders } from './replay/wire-replay-orders';
import { wireBacktest } from './research/wire-backtest';
import { dashboardWires } from './research/wire-dashboards';
import { wireTradeSources } from './research/wire-trade-sources';
import { wireTradeViews } from './research/wire-trade-views';
import { wireDetached } from './tables/wire-detached';
import { wireTechnical } from './tables/wire-technical';
import { wireFundamentalsTab } from './tabs/wire-fundamentals-tab';
import { wireMacroTabs } from './tabs/wire-macro-tabs';
import { wireTabs } from './tabs/wire-tabs';
import { wireRestart } from './trading/wire-restart';
import { wireTrading } from './trading/wire-trading';
import { wireAndroid } from './wire-android';

export { createFailedParts } from './failed-parts';

/** The other feature areas, in their order: their code is loaded once the chart shows candles. */
export const laterWires = (desktop?: typeof import('./desktop-wires')): Wires => ({
  technical: wireTechnical,
  detached: wireDetached,
  'quick views': wireQuickViews,
  FXMacroData: wireFxMacro,
  earnings: wireEarnings,
  finviz: desktop?.wireFinviz,
  'stock history': wireStockHistory,
  'NQ archive': wireArchive,
  statistics: wireStatistics,
  'trade views': wireTradeViews,
  calendar: wireCalendar,
  'news subscriptions': wireNewsSubscriptions,
  // This wire takes a second argument, so it needs a function of its own instead of a plain
  // reference. Without the desktop module that argument is undefined and the news are still wired,
  // whereas an entry such as finviz then has undefined as its value, though its name stays in the
  // table. The module is described by a type import alone, so this file does not load the desktop
  // code itself; the caller has to pass it in. The spread of dashboardWires further down puts
  // those areas at that place in the order, and a name used twice would keep its first place but
  // take the later function.
  news: panel => wireNews(panel, desktop?.wireDesktopNews),
  EODHD: wireEodhd,
  'Nasdaq-100': wireNasdaq100,
  journal: wireJournal,
  'journal panel': wireJournalPanel,
  'journal statistics': wireJournalStatistics,
  'journal speech': wireJournalSpeech,
  recognition: wireRecognition,
  forecast: wireForecast,
  'model analysis': wireModelAnalysis,
  'NQ study': wireNqStudy,
  tabs: wireTabs,
  'fundamentals tab': wireFundamentalsTab,
  'macro tabs': wireMacroTabs,
  'news tab': wireNewsTab,
  'journal news': wireNewsJournal,
  'journal grades': wireJournalGrades,
  'journal reasons': wireJournalReasons,
  'journal trade': wireJournalTrade,
  'journal logs': wireJournalLogs,
  confirmation: wireConfirmation,
  trading: wireTrading,
  restart: wireRestart,
  'relay venues': desktop?.wireRelayVenues,
  'IBKR trading': desktop?.wireIbkrTrading,
  'Rithmic trading': desktop?.wireRithmicTrading,
  options: wireOptions,
  cTrader: desktop?.wireCTrader,
  update: desktop?.wireUpdate,
  'order journal': wireOrderJournal,
  replay: wireReplay,
  'replay orders': wireReplayOrders,
  'replay dialog': wireReplayDialog,
  'broker replay': desktop?.wireBrokerReplay,
  'trade sources': wireTradeSources,
  executions: wireExecutions,
  'mini charts': wireMiniCharts,
  ideas: wireIdeas,
  backtest: wireBacktest,
  ...dashboardWires,
  viewport: wireViewport,
  android: wireAndroid,
});
