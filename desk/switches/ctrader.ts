import { switchGroup } from './group';

/** How the cTrader relay stands. */
export interface CTraderFaults {
  /** It waits for the trader to authorise it, or it has stopped meanwhile. */
  start: 'ready' | 'pending' | 'idle';
  /** It would take orders. */
  notReadOnly: boolean;
}

const sound: CTraderFaults = { start: 'ready', notReadOnly: false };

/** The switches of the cTrader relay. */
export const ctraderSwitches = switchGroup({
  title: 'cTrader relay',
  sound,
  labels: { start: { label: 'start', choices: ['ready', 'pending', 'idle'] }, notReadOnly: 'not read-only' },
  actions: { newEpoch: 'Restart its series' },
});
