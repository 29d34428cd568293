/*
 * Lists what two windows change in the trade ideas and in the strategy of the chart, with short
 * selector builders for four groups of controls. Forms with a save button end their steps with a
 * click on it; the other controls are only set.
 */
import type { Row } from './row';

const automation = (name: string) => `#bias-auto-settings [name="${name}"]`;
const unit = (value: string) => `#trade-idea-analysis-frames [value="${value}"]`;
const strategy = (name: string) => `#strategy-form [name="${name}"]`;
const policy = (name: string) => `#trade-idea-probability-settings [name="${name}"]`;

/**
 * In the first strategy row b saves only a new mode from a dialog opened before a saved, and the
 * name and quantity of a must survive. The second row relies on this: it still expects 'Nouvelle',
 * which neither window sets again.
 */
export const ideas: readonly Row[] = [
  {
    record: 'biasTradeAutomationV1',
    open: '#chart-strategy-edit',
    a: { [automation('riskPercent')]: 0.05, [automation('maxContracts')]: 1 },
    b: { [automation('reinforce')]: false },
    stored: { riskPercent: 0.05, maxContracts: 1, reinforce: false },
  },
  {
    record: 'zirivezChartStrategy',
    open: '#chart-strategy-edit',
    a: [{ [strategy('name')]: 'Nouvelle', [strategy('quantity')]: 3 }, '#strategy-save'],
    b: [{ [strategy('mode')]: 'short' }, '#strategy-save'],
    stored: { enabled: true, strategy: { name: 'Nouvelle', quantity: 3, mode: 'short' } },
  },
  {
    record: 'zirivezChartStrategy',
    open: '#chart-strategy-edit',
    a: [{ [strategy('quantity')]: 4 }, '#strategy-save'],
    b: { '#chart-strategy-enabled': false },
    stored: { enabled: false, strategy: { name: 'Nouvelle', quantity: 4 } },
  },
  {
    record: 'tradeIdeaAnalysisFrames',
    open: '#open-trade-ideas',
    a: { [unit('5m')]: false },
    b: { [unit('last-4h')]: true },
    stored: ['1m', '15m', 'last-4h'],
  },
  {
    record: 'tradeIdeaProbabilityPolicy',
    open: '#open-trade-ideas',
    a: { [policy('minimum')]: 40 },
    b: { [policy('slippage')]: 3 },
    stored: { minimum: 40, slippage: 3 },
  },
  {
    record: 'tradeIdeaWatchEnabled',
    a: [],
    b: { '#trade-idea-watch': true },
    stored: true,
  },
];
