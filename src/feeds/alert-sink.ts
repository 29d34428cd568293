import type { AlertSink } from './types';

const ignore = () => {};

/** Takes every alert and keeps none: for a market without an alert log. */
export const silentAlerts: AlertSink = {
  record: ignore,
  closedBar: ignore,
  indicators: ignore,
  fibonacci: ignore,
  observeRules: ignore,
  isEnabled: () => false,
};
