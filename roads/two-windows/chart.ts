/*
 * Builds selectors for the controls of the chart and lists, for each stored record, what window a
 * changes, what window b changes and what must be stored after both. The rows run from top to
 * bottom on one storage, so the second row of a record starts from the result of the first and has
 * to stay behind it. Most steps are plain selector and value pairs; the star of an instrument and
 * the small stock charts need functions of their own, which run in the window they are given.
 */
import { overlayKinds } from '../../src/chart/controls/overlay-kinds';
import { chartPatternTypes } from '../../src/chart/detectors/chart-pattern-analysis';
import { indicatorFrames } from '../../src/market-time/time/frames';
import type { Road } from '../open';
import type { Row } from './row';

/**
 * Counts from 1, as nth-of-type does: the first name of a list gives 1. A name that isn't in the
 * list gives 0, which matches no element, so a step that uses it throws.
 */
const place = (list: readonly string[], name: string) => list.indexOf(name) + 1;
/** The box of an overlay of the chart's unit, 5 min. */
const overlay = (name: string) =>
  `#chart-level-options > label:nth-of-type(${place(overlayKinds, name)}) input`;
/** The box of a unit, for the overlay that is chosen in the second list. */
const unit = (key: string) => {
  const keys = indicatorFrames.map(frame => frame.key);
  return `#chart-indicator-frames > label:nth-of-type(${place(keys, key)}) input`;
};
/**
 * A step that chooses from the second list. Where it is spread into a larger step it must come
 * first, because controls are set in the order of the keys and the boxes belong to the kind chosen
 * before them.
 */
const kind = (name: string) => ({ '#chart-indicator-kind': name });
const figure = (name: string) => `#chart-pattern-types [value="${name}"]`;
/**
 * The line comes before the label: 'Fin de session' and 'Pre NY' give the control labelled "Fin de
 * session · Pre NY".
 */
const session = (line: string, label: string) => `[aria-label="${line} · ${label}"]`;
const color = (label: string) => session('Couleur de la ligne verticale', label);
/**
 * A step acts on the first match in the whole page, so names as general as unit or count are
 * looked for only inside this panel.
 */
const stocks = (control: string) => `#chart-mini-nasdaq-panel ${control}`;
/**
 * An option is not a field, so a check looks for the star as a part of its text.
 */
const contract = (id: string) => `#symbol [value="${id}"]`;

/** Clicks the star of an instrument without leaving that of the chart. */
const star =
  (id: string) =>
  ({ page }: Road) =>
    page.evaluate(id => {
      const picker = document.querySelector<HTMLSelectElement>('#symbol')!;
      const shown = picker.value;
      // Setting the value from code fires no change event, so the chart isn't told of another
      // instrument. The click then finds this id in the list.
      picker.value = id;
      document.querySelector<HTMLElement>('#contract-favorite')!.click();
      // Put back in the same call, before another task of the page can read the list.
      picker.value = shown;
    }, id);

/**
 * The second chartOverlays row shows how rows build on each other. The first leaves SMA, Support /
 * Résistance and ADX on 5m. Then a takes SMA off 5m, while b goes to 1h, ticks SMA there and
 * returns, so 5m keeps two overlays and 1h has SMA alone. It needs its own shows: by default the
 * later step of b would win and SMA would be expected as ticked, though both windows end on 5m,
 * where it is off. Rows whose steps are functions need shows too, since only objects count for the
 * default.
 */
export const chart: readonly Row[] = [
  {
    record: 'chartOverlays',
    a: { [overlay('ADX')]: true, [overlay('Support / Résistance')]: true },
    b: { [overlay('SMA')]: true },
    stored: { '1d': ['High / Low', 'Fibo'], '5m': ['SMA', 'Support / Résistance', 'ADX'] },
  },
  {
    record: 'chartOverlays',
    a: { [overlay('SMA')]: false },
    b: [{ '#chart-level-frame': '1h' }, { [overlay('SMA')]: true }, { '#chart-level-frame': '5m' }],
    stored: { '5m': ['Support / Résistance', 'ADX'], '1h': ['SMA'] },
    shows: { [overlay('SMA')]: false, [overlay('ADX')]: true },
  },
  {
    record: 'chartRegressions',
    first: kind('Régression'),
    a: { [unit('1h')]: true },
    b: { [unit('5m')]: true },
    stored: ['5m', '1h'],
  },
  {
    record: 'chartRegressions',
    first: kind('Régression'),
    a: { [unit('1h')]: false },
    b: { [unit('15m')]: true },
    stored: ['5m', '15m'],
  },
  {
    record: 'chartSupportSettings',
    a: { '#chart-support-touches': 3 },
    b: { '#chart-support-ticks': 15 },
    stored: { '5m': { touches: 3, ticks: 15, lookback: 120 } },
  },
  {
    record: 'chartPeriodIndicatorsV1',
    a: { '#chart-adx-period': 20, '#chart-median-period': 9 },
    b: { '#chart-adx-di': false },
    stored: { adx: { '5m': { period: 20, showDI: false } }, median: { '5m': { period: 9 } } },
  },
  {
    record: 'chartPatternSettings',
    first: { ...kind('Figures chartistes'), [unit('5m')]: true },
    a: { [figure('Double sommet')]: false },
    b: { [figure('Double creux')]: false },
    stored: { '5m': chartPatternTypes.slice(2) },
  },
  {
    record: 'chartCandlestickSettings',
    first: kind('Chandeliers japonais'),
    a: ['#chart-pattern-none', { [figure('doji')]: true }],
    b: [{ '#chart-pattern-frame': '1h' }, '#chart-pattern-none', { '#chart-pattern-frame': '5m' }],
    stored: { '5m': ['doji'], '1h': [] },
    shows: { [figure('doji')]: true },
  },
  {
    record: 'chartVolume',
    open: '#open-chart-volume',
    a: { '#chart-volume': true },
    b: { '#chart-footprint': true },
    stored: true,
  },
  {
    record: 'chartFootprint',
    open: '#open-chart-volume',
    a: { '#chart-volume-bubbles': false },
    b: [],
    stored: true,
  },
  {
    record: 'chartSessionSeparators',
    open: '#open-session-colors',
    a: { '#chart-session-separators': true },
    b: [],
    stored: true,
  },
  {
    record: 'chartSessionVerticalLines',
    open: '#open-session-colors',
    a: { [session('Fin de session', 'Pre NY')]: true },
    b: { [session('Début de session', 'Pre NY')]: true, [session('Fin de session', 'NY / London')]: false },
    stored: { 'Pre NY': { start: true, end: true }, 'NY / London': { start: true, end: false } },
  },
  {
    record: 'chartSessionSeparatorColors',
    open: '#open-session-colors',
    a: { [color('Pre NY')]: '#00ff00' },
    b: { [color('NY Close')]: '#ff0000' },
    stored: { 'Pre NY': '#00ff00', 'NY Close': '#ff0000', 'Asia Session': '#ffffff' },
  },
  { record: 'chartForecastVisible', a: [], b: { '#chart-forecast-toggle': false }, stored: false },
  {
    record: 'chartJournalPredictionsVisible',
    a: [],
    b: { '#chart-journal-predictions-toggle': true },
    stored: true,
  },
  {
    record: 'favoriteContracts',
    a: star('MNQ'),
    b: star('NQ'),
    stored: ['F.US.MNQ', 'F.US.ENQ'],
    shows: { [contract('MNQ')]: '★', [contract('NQ')]: '★' },
  },
  {
    record: 'favoriteContracts',
    a: star('MNQ'),
    b: star('IBKR.STK.AAPL'),
    stored: ['F.US.ENQ', 'IBKR.STK.AAPL'],
    shows: { [contract('NQ')]: '★', [contract('IBKR.STK.AAPL')]: '★' },
  },
  {
    record: 'miniChartPreferencesV1',
    // Also runs after the reload, when the panel has to be opened again. Steps don't wait for a
    // control to appear, so without the wait for the unit field the first change could throw.
    first: async ({ page }) => {
      await page.locator('#chart-mini-nasdaq').dispatchEvent('click');
      await page.locator(stocks('[name=unit]')).waitFor({ state: 'attached' });
    },
    a: { [stocks('[name=unit]')]: 15, [stocks('[value=AAPL]')]: false },
    b: { [stocks('[name=count]')]: 100, [stocks('[value=MSFT]')]: false },
    stored: { nasdaq: { minutes: 15, count: 100 } },
  },
];
