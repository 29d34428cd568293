import { androidLayer, isAndroid } from '../../shell/android';
import { storedName } from '../../shell/android/storage';

/** What a window keeps through its own end, written at once. */
export type TabStorage = Pick<Storage, 'getItem' | 'setItem'>;

/** The storage of this tab. On the phone that ends with the app, so it is the user's own part of the lasting one. */
export function tabStorage(): TabStorage {
  if (!isAndroid) return sessionStorage;
  const own = (key: string) => storedName('local', androidLayer()?.workspaceProfile, `tab.${key}`);
  return {
    getItem: key => localStorage.getItem(own(key)),
    setItem: (key, value) => localStorage.setItem(own(key), value),
  };
}
