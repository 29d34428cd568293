/*
 * Lists the changes of two windows to the settings of news, calendars and market data. Most rows
 * let a and b change different fields of one record and expect both to be stored, so a window that
 * wrote back its whole older copy would fail the row. A record that is a single value, such as
 * chartEconomicCalendar, is changed by b alone, and a has no steps. The journal's news stand in a
 * tab, so that row first goes through the tab step of the journal.
 */
import { tab } from './journal';
import type { Row } from './row';

/**
 * With level-low unticked in a and level-medium in b, the stored levels are just high.
 */
const box = (name: string) => `#chart-news-${name}`;
const terminal = (name: string) => `#news-terminal-${name}`;
/**
 * Taking out news in a and dividend in b must leave the other four types, in their stored order.
 */
const agenda = (type: string) => `#market-calendar-types [value="${type}"]`;
/**
 * The kind stands on the label, so the selector goes from there to the box inside it.
 */
const filter = (value: string) => `#forex-factory-filter-groups label[data-kind="${value}"] input`;

/** News, the calendars and the markets. */
export const news: readonly Row[] = [
  {
    record: 'chartNewsSettings',
    open: '#chart-news-toggle',
    a: { [box('level-low')]: false },
    b: { [box('level-medium')]: false, [box('banner-toggle')]: false },
    stored: { enabled: true, markers: true, banner: false, levels: ['high'] },
  },
  {
    record: 'newsTerminalSettingsV1',
    open: '#chart-open-news-terminal',
    a: { [terminal('sort')]: 'importance' },
    b: { [terminal('period')]: '4h' },
    stored: { sort: 'importance', period: '4h' },
  },
  {
    record: 'journalNewsSettingsV1',
    first: tab('news', 'market-news-status', /nouvelle/),
    a: { '#market-news-days': '7' },
    b: { '#market-news-scope': 'ndx' },
    stored: { period: '7', scope: 'ndx' },
  },
  {
    record: 'marketCalendarPreferences',
    open: '#chart-open-market-calendar',
    a: [{ '#market-calendar-sort': 'time', [agenda('news')]: false }, '#market-calendar-month'],
    b: { [agenda('dividend')]: false },
    stored: { sort: 'time', types: ['corporate', 'economic', 'conference', 'earnings'] },
  },
  {
    record: 'economicCalendarForexFactoryFilters',
    open: '#open-economic-calendar',
    a: { [filter('Low')]: false },
    b: { [filter('Medium')]: false, '#forex-factory-default-view': 'today' },
    stored: { impact: ['High', 'Non-Economic', 'Unknown'], view: 'today' },
  },
  {
    record: 'chartEconomicCalendar',
    a: [],
    b: { '#chart-economic-calendar': false },
    stored: false,
  },
  {
    record: 'eodhdMarketDataV1',
    open: '#macro-open-eodhd',
    a: [{ '#eodhd-market-sentiments': false }, '#eodhd-market-connect'],
    b: [{ '#eodhd-market-economy': false }, '#eodhd-market-connect'],
    stored: { enabled: true, sentiments: false, economy: false, news: true },
  },
  {
    record: 'nasdaqFinvizHeatmapV1',
    open: '#chart-open-nasdaq100',
    a: { '[data-ndx=heatmap-metric]': 'change-pct' },
    b: { '[data-ndx=heatmap-grouping]': 'none' },
    stored: { metric: 'change-pct', grouping: 'none' },
  },
  {
    record: 'nasdaqFundamentalHeatmapV1',
    open: '#chart-open-nasdaq100',
    a: { '[data-ndx=source-rate]': 60 },
    b: { '[data-ndx=source-provider]': 'sec' },
    stored: { rate: 60, provider: 'sec' },
  },
  {
    record: 'ibkrPaidNewsAutoV1',
    open: '#news-open-ibkr-paid',
    a: [],
    b: { '#ibkr-paid-news-auto': false },
    stored: false,
  },
];
