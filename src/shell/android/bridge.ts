/** The native part of the Android host, as the page calls it. Releases of the app may lack what is optional. */
export interface AndroidBridge {
  /** The saved-login bank: one text for all workspaces of the device. */
  getSavedLogin(): string | null | undefined;
  setSavedLogin(bank: string): void;
  requestWithTimeout?(
    number: number,
    address: string,
    method: string,
    headers: string,
    body: string,
    limit: number,
  ): void;
  request?(number: number, address: string, method: string, headers: string, body: string): void;
  cancelRequest?(number: number): void;
  speak?(number: string, text: string): void;
  stopSpeech?(): void;
  saveFile?(name: string, type: string, data: string): void;
  requestNotifications?(): void;
  notifyMarket?(title: string, text: string, sound: boolean): void;
}

/**
 * The native part of the Android host; undefined on the desktop. Its operations work only as calls on this object,
 * never when they are taken out of it.
 */
export function androidBridge(): AndroidBridge | undefined {
  return (globalThis as { ZirivezAndroid?: AndroidBridge }).ZirivezAndroid;
}
