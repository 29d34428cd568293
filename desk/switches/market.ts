import { switchGroup } from './group';

/** The switches of the market itself, the same on every route. An open page keeps the history that it has read. */
export const marketSwitches = switchGroup({
  title: 'Market',
  sound: { holes: false },
  labels: { holes: 'minutes without a trade at night (reload the workstation)' },
});
