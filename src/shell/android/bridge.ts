/**
 * The native part of the Android host, as the page calls it; `desk/android/native.ts` is a whole one. It must stand as
 * `ZirivezAndroid` before the first script of `panel.html` and `nasdaq100.html`, and answers through `AndroidCallbacks`.
 * Releases of the app may lack what is optional.
 */
export interface AndroidBridge {
  /** The saved-login bank: one text for all workspaces of the device. */
  getSavedLogin(): string | null | undefined;
  setSavedLogin(bank: string): void;
  /** Asks an outside service; `headers` is a JSON text. Each call is answered once, through `androidResponse`. */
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

/** What the page offers to the native part, as functions of the window. */
export interface AndroidCallbacks {
  /** The answer to a request, under its number, with the headers as a record; status 0 when none came. */
  androidResponse(number: number, status: number, body: string, headers: Record<string, string>): void;
  /** How far the utterance of a number is: "start", then "end", or "error". */
  androidSpeechEvent(number: string, event: string): void;
  /** What the trader said to `requestNotifications`. */
  androidNotificationPermission(granted: boolean): void;
}

/**
 * The native part of the Android host; undefined on the desktop. Its operations work only as calls on this object,
 * never when they are taken out of it.
 */
export function androidBridge(): AndroidBridge | undefined {
  return (globalThis as { ZirivezAndroid?: AndroidBridge }).ZirivezAndroid;
}
