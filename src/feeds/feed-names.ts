import type { FeedKey } from './types';

/** The feeds of the chart under the names that the trader knows. */
export const chartFeedNames: Readonly<Record<FeedKey, string>> = {
  zirivez: 'VevozudU',
  ibkr: 'IBKR',
  rithmic: 'Rithmic',
};
