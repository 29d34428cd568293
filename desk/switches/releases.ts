import { switchGroup } from './group';

const site = [
  'sound',
  'nothing-new',
  'spoiled-part',
  'short-part',
  'long-part',
  'wrong-digest',
  'redirect',
  'sign-in',
] as const;
const installer = ['sound', 'too-old', 'wrong-version', 'cancelled'] as const;

/** What goes wrong on the way of a release. */
export interface ReleaseFaults {
  site: (typeof site)[number];
  /** The browser's checks distrust the saved ZIP. */
  unsafeFile: boolean;
  /** The trader cancels the download while the ZIP is being saved. */
  cancelledFile: boolean;
  installer: (typeof installer)[number];
}

const sound: ReleaseFaults = { site: 'sound', unsafeFile: false, cancelledFile: false, installer: 'sound' };

/** The switches of the update. */
export const releaseSwitches = switchGroup({
  title: 'Update',
  sound,
  labels: {
    site: { label: 'release site', choices: site },
    unsafeFile: 'the browser distrusts the ZIP',
    cancelledFile: 'the download is cancelled',
    installer: { label: 'connector', choices: installer },
  },
  links: { '/releases/computer': 'Saved and installed' },
});
