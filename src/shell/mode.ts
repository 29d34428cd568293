/** The titles of the tables that can stand in a window of their own, by the word in the window's address. */
const tableTitles = {
  bougies: 'Bougies et alertes',
  moyennes: 'SMA / EMA',
  journal: 'Journal des alertes',
  breakout: 'Breakout stat',
};

/** One of the tables that can stand in a window of their own. */
export type DetachedTable = keyof typeof tableTitles;

const isTable = (name: string | null): name is DetachedTable =>
  name !== null && Object.hasOwn(tableTitles, name);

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
  const table = params.get('tableau');
  const detached = !android && isTable(table) ? table : undefined;
  const product = version ? `Quorvantelis v${version}` : 'Quorvantelis';
  return {
    version,
    windowTitle: detached ? `${product} · ${tableTitles[detached]}` : product,
    android,
    embedded,
    detached,
    syncId: android ? undefined : detached ? (params.get('source') ?? undefined) : page.newId(),
    fullWindow: embedded || params.has('plein-ecran'),
    showProviderLogins: !android && !detached && !embedded,
  };
}
