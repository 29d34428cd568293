/** The tables that can stand in a window of their own, by the word in the window's address. */
export const detachedTables = ['bougies', 'moyennes', 'journal', 'breakout'] as const;

/** One of the tables that can stand in a window of their own. */
export type DetachedTable = (typeof detachedTables)[number];

/** What this window is, decided once before any feature is built. */
export interface PageMode {
  version?: string;
  windowTitle: string;
  android: boolean;
  /** The panel stands inside a VevozudU web page. */
  embedded: boolean;
  /** The only table that this window shows; absent in a normal window. */
  detached?: DetachedTable;
  /** Links a main window with its detached tables. */
  syncId?: string;
  fullWindow: boolean;
  showProviderLogins: boolean;
}

/** Reads the page mode from what the window knows about itself. */
export function readPageMode(page: {
  version?: string;
  android: boolean;
  embedded: boolean;
  params: URLSearchParams;
  newId(): string;
}): PageMode {
  const { version, android, embedded, params } = page;
  const detached = android ? undefined : detachedTables.find(name => name === params.get('tableau'));
  return {
    version,
    windowTitle: version ? `Quorvantelis v${version}` : 'Quorvantelis',
    android,
    embedded,
    detached,
    syncId: android ? undefined : detached ? (params.get('source') ?? undefined) : page.newId(),
    fullWindow: embedded || params.has('plein-ecran'),
    showProviderLogins: !android && !detached && !embedded,
  };
}
