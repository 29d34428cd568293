export type * from '../feeds/zirivez/records';

/** The remembered sign-in. */
export interface SavedLogin {
  userName: string;
  /** The trader asked to keep the API key on this device. */
  rememberKey: boolean;
  /** The panel may sign in again by itself; a disconnection by hand switches it off. */
  autoConnect: boolean;
  apiKey?: string;
}
