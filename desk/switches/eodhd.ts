import { switchGroup } from './group';

const routes = [
  'fundamentals',
  'news',
  'sentiments',
  'economic-events',
  'options',
  'eod',
  'div',
  'splits',
] as const;

/** One access of an EODHD subscription. */
export type EodhdRoute = (typeof routes)[number];

/** How EODHD and Wall Street Horizon stand. */
export interface EodhdFaults {
  /** The routes that the subscription lacks. */
  refused: EodhdRoute[];
  /** How all routes fail. */
  failure: 'none' | 'daily-quota' | 'too-many' | 'error-in-body' | 'stalled-body';
  /** So many companies' figures are still told before the quota; -1 for all. */
  quotaAfter: number;
  /** The pages of economic events and options never end. */
  fullPages: boolean;
  socket: 'sound' | 'refuses' | 'silent';
  wsh: 'sound' | 'failed' | 'pending';
}

const sound: EodhdFaults = {
  refused: [],
  failure: 'none',
  quotaAfter: -1,
  fullPages: false,
  socket: 'sound',
  wsh: 'sound',
};

/** The switches of EODHD and Wall Street Horizon. */
export const eodhdSwitches = switchGroup({
  title: 'EODHD and Wall Street Horizon',
  sound,
  labels: {
    refused: { label: 'refused routes', choices: routes },
    failure: {
      label: 'failure',
      choices: ['none', 'daily-quota', 'too-many', 'error-in-body', 'stalled-body'],
    },
    quotaAfter: 'companies until the quota (-1: no quota)',
    fullPages: 'pages always full',
    socket: { label: 'trades socket', choices: ['sound', 'refuses', 'silent'] },
    wsh: { label: 'WSH', choices: ['sound', 'failed', 'pending'] },
  },
});
