import './android-bootstrap';
import { androidBridge } from './android/bridge';
import type { AndroidLayer } from './android/install';

/** The page side of the Android layer; undefined on the desktop. */
export function androidLayer(): AndroidLayer | undefined {
  return (globalThis as { quorvantelisAndroid?: AndroidLayer }).quorvantelisAndroid;
}

/** Whether the page runs inside the Android host; fixed for the life of the page. */
export const isAndroid = Boolean(androidBridge());
