import { switchGroup } from './group';

/** Lasting faults of the phone's native part, under the shipped pages. */
export interface AndroidFaults {
  /** Each answer to a web request comes up to this much late, so that they overtake one another; in ms. */
  late: number;
  /** No web request gets a reply. */
  offline: boolean;
  denyNotifications: boolean;
}

const sound: AndroidFaults = { late: 40, offline: false, denyNotifications: false };

/** The switches of the phone. */
export const androidSwitches = switchGroup({
  title: 'Android app',
  sound,
  labels: {
    offline: 'no network',
    denyNotifications: 'deny notifications',
    late: 'Answers late by up to ms',
  },
});
