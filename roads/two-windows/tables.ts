/*
 * Lists the changes of two windows to alerts, tables, the drawer and the replay. The alert rows
 * depend on their order: the first creates Rupture and Retour, the second deletes the first entry
 * in a and adds Pivot in b, so Retour moves up to place 1 and Pivot takes place 2. Both name the
 * list entries in shows, because the default would look at the name field of the form instead.
 */
import { loadReplay } from '../steps';
import type { Row } from './row';

/**
 * Opens the form, names the alert and submits it. The steps follow each other without a wait, so
 * the form must be there as soon as the first click returns.
 */
const rule = (name: string) => [
  '#composite-alert-create',
  { '#composite-alert-form [name="name"]': name },
  '#composite-alert-form [type=submit]',
];

/** Tables, alerts and replay. */
export const tables: readonly Row[] = [
  {
    record: 'zirivezCompositeAlerts',
    open: '#open-options',
    a: rule('Rupture'),
    b: rule('Retour'),
    stored: [{ name: 'Rupture' }, { name: 'Retour' }],
    shows: {
      '#composite-alert-list li:nth-child(1)': 'Rupture',
      '#composite-alert-list li:nth-child(2)': 'Retour',
    },
  },
  {
    record: 'zirivezCompositeAlerts',
    open: '#open-options',
    a: '#composite-alert-list li:nth-child(1) button:last-of-type',
    b: rule('Pivot'),
    stored: [{ name: 'Retour' }, { name: 'Pivot' }],
    shows: {
      '#composite-alert-list li:nth-child(1)': 'Retour',
      '#composite-alert-list li:nth-child(2)': 'Pivot',
    },
  },
  {
    record: 'structureChart',
    open: '#open-structure',
    a: { '#structure-left': 3, '.structure-pivot-types [value=HH]': false },
    b: { '#structure-visible': true, '.structure-pivot-types [value=LL]': false },
    stored: { visible: true, left: 3, right: 5, labels: ['HL', 'LH'] },
  },
  {
    record: 'technicalFrames',
    open: '#open-bias-options',
    a: { 'label:has(#quick-bias-5m) input': true },
    b: { 'label:has(#quick-bias-1h) input': true },
    stored: ['5m', '1h'],
  },
  { record: 'ratioLimit', a: [], b: { '#ratio-limit': 3 }, stored: '3' },
  {
    record: 'replayExitAlerts',
    open: '#open-options',
    a: [],
    b: { '#signal-replay-exits': false },
    stored: false,
  },
  {
    record: 'drawer',
    a: ['#drawer-tabs button:nth-child(1)', '#drawer-size'],
    b: '#drawer-tabs button:nth-child(2)',
    stored: { tall: true },
    // Each window keeps its own.
    shows: {},
  },
  {
    record: 'replayCostsBySymbol',
    // The costs dialog is opened only after this step, which therefore waits for the replay to
    // load. It runs in both windows, and once more after the reload.
    first: async window => {
      await window.press('chart-open-replay');
      await loadReplay(window);
    },
    open: '#open-replay-costs',
    a: [{ '#replay-trade-commission': 0.55 }, '#replay-costs-form .primary'],
    b: [{ '#replay-trade-fee': 0.74 }, '#replay-costs-form .primary'],
    stored: { MNQ: { commission: 0.55, fee: 0.74 } },
  },
];
