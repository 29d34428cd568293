/*
 * Lists the changes of two windows to brackets, targets, linked accounts and a few switches of
 * trading. Rows that depend on an account choose it first, in both windows and again after the
 * reload. The bracket rows share their levels: the first saves 20 and 12, and the third changes
 * only SL1 to 10 and still expects TP1 at 20, so it can't run without the first.
 */
import type { Road } from '../open';
import { chooseAccount } from '../steps';
import type { Row } from './row';

/**
 * The same account as in the stored list of the first row: choosing the platform as source puts
 * 4101 in, choosing the extension takes it out and leaves the list empty.
 */
const sitDown = ({ page }: Road) => chooseAccount(page, 4101);

/** The fields of the six levels stand in pairs, a value and its unit: TP1 to TP3, then SL1 to SL3. */
const levelRows = (container: string) => ({
  tp1: `#${container} label:nth-child(1) input`,
  sl1: `#${container} label:nth-child(7) input`,
});
/**
 * Three levels of two labels each come before SL1, so its value is label 3 × 2 + 1 = 7. The dialog
 * of this container stores ticks, that of the next one points.
 */
const distances = levelRows('zirivez-target-distance-rows');
const plan = levelRows('target-distance-rows');

/**
 * The field takes a factor and the record holds a hundred times as much: 0.5 is stored as 50 and
 * 1.5 as 150.
 */
const ratio = (key: number) => `[data-key="${key}"]`;
/** Applies a group with one follower, and leaves it again. */
const linked = (key: number, value: number) => [
  { [`.linked-account:has(${ratio(key)}) [type=checkbox]`]: true },
  { [ratio(key)]: value },
  '#ibkr-multi-apply',
  '#ibkr-multi',
  '#ibkr-multi-disable',
];

/** Orders, and what the next one is made from. */
export const trading: readonly Row[] = [
  {
    record: 'zirivezPlatformBracketAccounts',
    first: sitDown,
    open: '#dom-zirivez-targets',
    a: [{ [distances.tp1]: 20, [distances.sl1]: 12 }, '#save-zirivez-targets'],
    b: [{ '#zirivez-targets-source': 'platform' }, '#save-zirivez-targets'],
    stored: [4101],
  },
  {
    record: 'zirivezPlatformBracketAccounts',
    first: sitDown,
    open: '#dom-zirivez-targets',
    a: [],
    b: [{ '#zirivez-targets-source': 'extension' }, '#save-zirivez-targets'],
    stored: [],
  },
  {
    record: 'zirivezBracketLevels',
    first: sitDown,
    open: '#dom-zirivez-targets',
    a: [],
    b: [{ [distances.sl1]: 10 }, '#save-zirivez-targets'],
    stored: [
      { tag: 'TP1', value: 20, unit: 'ticks' },
      { tag: 'SL1', value: 10, unit: 'ticks' },
    ],
  },
  {
    record: 'breakEvenTicks',
    open: '#open-break-even-settings',
    a: [],
    b: [{ '#break-even-offset': 3 }, '#save-break-even'],
    stored: 3,
  },
  {
    record: 'targetPlan',
    first: sitDown,
    open: '#open-target-settings',
    a: [
      '#target-use-price',
      { [plan.tp1]: 20, [plan.sl1]: 10, '#target-alerts': true },
      '#target-settings-form [type=submit]',
    ],
    b: '#freeze-target-entry',
    stored: {
      levels: [
        { tag: 'TP1', value: 20, unit: 'points' },
        { tag: 'SL1', value: 10, unit: 'points' },
      ],
    },
  },
  {
    record: 'linkedTradingRatios',
    first: sitDown,
    open: '#ibkr-multi',
    a: linked(4102, 0.5),
    b: linked(4103, 1.5),
    stored: { 4102: 50, 4103: 150 },
    shows: { [ratio(4102)]: 0.5, [ratio(4103)]: 1.5 },
  },
  { record: 'chartRiskLevels', a: [], b: { '#chart-risk-levels': false }, stored: false },
  { record: 'showZirivezDmll', a: [], b: { '#zirivez-show-dmll': false }, stored: false },
];
