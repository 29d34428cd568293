/** What changed in a storage area, by key. */
export type StorageChanges = Record<string, { oldValue?: unknown; newValue?: unknown }>;

/** An ordered set of listeners, as the host's events offer them. */
export interface HostEvent<Listener> {
  addListener(listener: Listener): void;
  removeListener(listener: Listener): void;
}

/** A key-value area whose values are JSON data. */
export interface StorageArea {
  get(request?: string | string[] | Record<string, unknown> | null): Promise<Record<string, unknown>>;
  set(values: Record<string, unknown>): Promise<void>;
  remove(keys: string | string[]): Promise<void>;
  clear(): Promise<void>;
  onChanged: HostEvent<(changes: StorageChanges) => void>;
}

/** Origins and facilities that the trader grants by a click. */
export interface HostPermissions {
  origins?: string[];
  permissions?: string[];
}

/** A window of the system's own pages. */
export interface HostWindow {
  url: string;
  type?: 'popup';
  width?: number;
  height?: number;
  state?: 'fullscreen' | 'normal';
}

/** A file of the browser's downloads area. */
export interface HostDownload {
  id: number;
  url: string;
  finalUrl?: string;
  /** Its full path. */
  filename: string;
  state: 'in_progress' | 'interrupted' | 'complete';
  /** What the browser's checks think of it. */
  danger: string;
  exists: boolean;
  startTime: string;
  fileSize?: number;
  bytesReceived: number;
  byExtensionId?: string;
}

/** The browser's downloads area. */
export interface HostDownloads {
  download(file: {
    url: string;
    filename: string;
    saveAs: boolean;
    conflictAction: 'uniquify';
  }): Promise<number>;
  search(query: {
    id?: number;
    state?: HostDownload['state'];
    exists?: boolean;
    filenameRegex?: string;
    startedAfter?: string;
    orderBy?: string[];
    limit?: number;
  }): Promise<HostDownload[]>;
  /** Shows a file in its folder. */
  show(id: number): void | Promise<void>;
}

/** A rule by which the browser names the extension in its own requests to some sites. */
export interface HeaderRule {
  id: number;
  priority: number;
  action: {
    type: 'modifyHeaders';
    requestHeaders: { header: string; operation: 'set'; value: string }[];
  };
  condition: { regexFilter: string; initiatorDomains: string[]; resourceTypes: 'xmlhttprequest'[] };
}

/**
 * The facilities of the extension host. The Android layer and the simulated desktop offer the same object, and
 * each member may be missing on a host that lacks the facility.
 */
export interface ExtensionHost {
  storage: {
    local: StorageArea;
    session: StorageArea;
    onChanged: HostEvent<(changes: StorageChanges, area: 'local' | 'session') => void>;
  };
  runtime?: {
    id?: string;
    getManifest(): { version?: string; name?: string };
    getURL(path: string): string;
    /** Ends every page of the extension and loads it anew from its folder. */
    reload?(): void;
    sendNativeMessage?(application: string, message: unknown): Promise<unknown>;
  };
  permissions?: {
    contains(request: HostPermissions): Promise<boolean>;
    request(request: HostPermissions): Promise<boolean>;
    getAll?(): Promise<HostPermissions>;
    onAdded?: HostEvent<(granted: HostPermissions) => void>;
    onRemoved?: HostEvent<(removed: HostPermissions) => void>;
  };
  windows?: {
    create(window: HostWindow): Promise<unknown>;
    update?(id: number, change: { focused: boolean }): Promise<unknown>;
    getCurrent?(filter: { windowTypes: string[] }): Promise<{ id?: number; type?: string; state?: string }>;
  };
  /** There once the trader has allowed it. */
  downloads?: HostDownloads;
  declarativeNetRequest?: {
    updateSessionRules(change: { removeRuleIds?: number[]; addRules?: HeaderRule[] }): Promise<void>;
  };
  tabs?: {
    query(filter: {
      url?: string | string[];
    }): Promise<{ id?: number; windowId?: number; url?: string; active?: boolean }[]>;
    getCurrent?(): Promise<{ id?: number; windowId?: number } | undefined>;
    create(tab: { url: string; active?: boolean }): Promise<unknown>;
    update(id: number, change: { active?: boolean }): Promise<unknown>;
    sendMessage(id: number, message: unknown, to?: { frameId: number }): Promise<unknown>;
  };
  scripting?: {
    /** Runs the text of a function in a tab's top frame. */
    executeScript<Args extends unknown[]>(injection: {
      target: { tabId: number };
      func: (...args: Args) => unknown;
      args: Args;
    }): Promise<{ result?: unknown }[]>;
  };
}

/** The host object as it stands now; a page layer may install it after this module was loaded. */
export function host(): ExtensionHost {
  const found = (globalThis as { chrome?: ExtensionHost }).chrome;
  if (!found?.storage) throw new Error('Hôte de l’extension absent.');
  return found;
}
