import { switchGroup } from './group';

const packedYears = ['sound', 'missing', 'cut'] as const;

const sound: { holes: boolean; noSeconds: boolean; packedYears: (typeof packedYears)[number] } = {
  holes: false,
  noSeconds: false,
  packedYears: 'sound',
};

/** The switches of the market itself, the same on every route. An open page keeps the history that it has read. */
export const marketSwitches = switchGroup({
  title: 'Market',
  sound,
  labels: {
    holes: 'minutes without a trade at night (reload the workstation)',
    noSeconds: 'VevozudU has no history in seconds',
    packedYears: { label: 'yearly archives of the statistics', choices: packedYears },
  },
});
