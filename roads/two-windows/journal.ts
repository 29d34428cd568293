/*
 * Lists the changes of two windows to the records of the journal, and gives out the step that
 * chooses one of its tabs. Controls that stand in a tab need this step as their first, so that it
 * runs in both windows before any change and again after the reload. Several records have two
 * rows, the second of which continues from what the first has stored.
 */
import type { Road } from '../open';
import { type Row, take } from './row';

/** Chooses a tab of the journal, and waits until its controls show what is stored. */
export const tab = (key: string, control: string, shown: RegExp) => async (window: Road) => {
  // A dialog that is still open would keep the pointer away.
  await take(window, `#market-tab-${key}`);
  // A change made before the stored settings are shown could be overwritten by them, so this waits
  // for a text that the filled control contains. Only the source of the pattern is passed on, so a
  // flag such as i would be lost. The element itself must already be on the page, since reading
  // the text of null throws.
  await window.page.waitForFunction(
    ([id, shown]) => new RegExp(shown).test(document.getElementById(id)!.textContent!),
    [control, shown.source],
  );
};
const flip = tab('flip', 'market-flip-components', /couverture/);
const options = (name: string) => `#options-analysis-controls [name="${name}"]`;
const units = (value: string) => `#market-commentary-options [value="${value}"]`;
const consensus = (value: string) => `#chart-consensus-units [value="${value}"]`;
const sections = (value: string) => `#market-chart-audio-options [value="${value}"]`;
/**
 * Places count from 1. The correlation row unticks places 1 and 2, and MGC and MCL are what
 * remains selected.
 */
const compared = (place: number) => `#chart-correlation-contracts label:nth-child(${place}) input`;

/**
 * No row touches these units, yet both commentary rows must name them, because a stored list is
 * compared whole and in order.
 */
const seconds = ['5s', '10s', '15s', '30s'];

/**
 * The commentary rows run in sequence: the first takes out 5m and 1m, the second brings 5m back
 * and takes out 15m. So 5m stands behind last-30m again, while 1m stays away. In the same way the
 * second flip row still expects the weight of 40 for news from the first, next to the 10 and 15
 * set by a and b.
 */
export const journal: readonly Row[] = [
  {
    record: 'marketCommentaryFrames',
    a: { [units('5m')]: false },
    b: { [units('1m')]: false },
    stored: ['week', '1d', 'last-4h', 'last-2h', 'last-1h', 'last-30m', '15m', ...seconds],
  },
  {
    record: 'marketCommentaryFrames',
    a: { [units('5m')]: true },
    b: { [units('15m')]: false },
    stored: ['week', '1d', 'last-4h', 'last-2h', 'last-1h', 'last-30m', '5m', ...seconds],
  },
  {
    record: 'marketWaveIndicators',
    // The button stands in the menu of a unit, which is built when it first opens.
    first: ({ page }) =>
      page.evaluate(
        () =>
          new Promise(resolve => {
            const menu = document.querySelector<HTMLDetailsElement>('.unit-overlay-menu')!;
            // Listens before the menu changes, and only once, so that a later toggle finds no
            // listener left.
            menu.addEventListener('toggle', resolve, { once: true });
            // Flips the state instead of setting it to true: on a menu that is already open, true
            // would change nothing, no toggle would come and the promise would never resolve.
            menu.open = !menu.open;
          }),
      ),
    open: '.chart-wave-settings-button',
    a: { '#market-elliott-enabled': false },
    b: { '#market-squeeze-enabled': false },
    stored: { elliott: false, squeeze: false },
  },
  { record: 'marketRewardRisk', a: [], b: { '#market-reward-risk': 2 }, stored: 2 },
  {
    record: 'journalFundamentalFlipV1',
    first: flip,
    a: { '#market-flip-weight-news': 40, '#market-flip-age': 90 },
    // Each window has its own tab open, and a click on one changes nothing else.
    b: ['#market-tab-news', '#market-tab-flip'],
    stored: { weights: { news: 40 }, maxAgeDays: 90, tab: 'flip' },
  },
  {
    record: 'journalFundamentalFlipV1',
    first: flip,
    a: { '#market-flip-weight-earnings': 10 },
    b: { '#market-flip-weight-analysts': 15, '#market-flip-threshold': 8 },
    stored: { weights: { news: 40, earnings: 10, analysts: 15 }, threshold: 8 },
  },
  {
    record: 'fundamentalHorizonV1',
    first: flip,
    a: { '#market-fundamental-days': 12 },
    b: { '#market-fundamental-horizon': 'long' },
    stored: { horizon: 'long', shortDays: 12 },
  },
  {
    record: 'journalMacroEconomyV1',
    first: tab('macro', 'market-macro-countries', /Canada/),
    a: { '#market-macro-countries [value=CA]': true },
    b: { '#market-macro-horizon': 'medium', '#market-macro-countries [value=GB]': true },
    stored: { horizon: 'medium', countries: ['US', 'CA', 'GB'] },
  },
  {
    record: 'optionsAnalysisSettings',
    open: '#chart-open-options-analysis',
    a: { [options('weight')]: 5 },
    b: { [options('enabled')]: false },
    stored: { weight: 5, enabled: false },
  },
  {
    record: 'chartJournalConsensusUnits',
    a: { [consensus('5m')]: true },
    b: { [consensus('1h')]: true },
    stored: ['5m', '1h'],
  },
  {
    record: 'chartJournalConsensusUnits',
    a: { [consensus('5m')]: false },
    b: { [consensus('2h')]: true },
    stored: ['1h', '2h'],
  },
  {
    record: 'marketAudioSections',
    a: { [sections('fvg')]: false },
    b: { [sections('rsi')]: false },
    stored: { fvg: false, rsi: false },
  },
  {
    record: 'marketPotSettings',
    a: { '#market-pot-frame': '15m' },
    b: { '#market-pot-side': -1 },
    stored: { frame: '15m', side: -1 },
  },
  {
    record: 'chartCorrelation',
    open: '#chart-open-correlation',
    a: { [compared(1)]: false },
    b: { [compared(2)]: false },
    stored: { enabled: false, selected: ['MGC', 'MCL'] },
  },
  {
    record: 'marketJournalTargetsV1:CON.F.US.MNQ.H26',
    open: '#market-tp-sl-button',
    a: [{ '#market-tp-sl-long': 20 }, '#market-tp-sl-apply'],
    b: [{ '#market-tp-sl-short': 30 }, '#market-tp-sl-apply'],
    stored: { long: { value: 20, unit: 'points' }, short: { value: 30, unit: 'points' } },
  },
];
