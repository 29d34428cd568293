import type { DetachedTable } from '../../shell/mode';

/** A detached window asks for its table. */
export interface TableRequest {
  type: 'table-request';
  view: DetachedTable;
  /** What the window holds already, for a view that counts its states; -1 for nothing. */
  revision: number;
}

/** The trader chose or dropped an overlay of the chart in a detached window. */
export interface OverlayChange {
  type: 'overlay-change';
  /** Unit key. */
  key: string;
  kind: string;
  checked: boolean;
}

/** The answer of the main window. Each view adds its own content. */
export interface TableData {
  type: 'table-data';
  view: DetachedTable;
  /** The main window shows a market. */
  connected: boolean;
  replay: boolean;
  /** No live price reaches the main window: its tables stand still. */
  feedDown: boolean;
  contract?: string;
  /** What the view's own `answer` gave. */
  content: unknown;
}

/** A table that can stand in a window of its own: what the main window sends of it and how the other draws that. */
export interface DetachedView<Content = unknown> {
  /** Prepares the window before its first question. */
  start?(): void;
  /** The revision that the window asks with. */
  revision?(): number;
  answer(revision: number): Content;
  draw(content: Content): void;
}

/** What a detached window says until its main window answers. */
export const waitingForMain = 'En attente de la fenêtre principale';

/** How long a detached window waits before it says that nobody answers. */
const patience = 6000;

/** What both ends of the channel need. */
export interface TableChannelContext {
  /** The view of this window; absent in a main window. */
  detached?: DetachedTable;
  /** Links a main window with its detached tables; without it nothing is ever answered. */
  syncId?: string;
  views: ReadonlyMap<DetachedTable, DetachedView>;
  /** The shown market of the main window. */
  market(): { contract?: { name: string }; replayTime?: number; feedReady?: boolean } | undefined;
  status(message: string, tone: 'ok' | 'warn'): void;
  changeOverlay(change: OverlayChange): void;
}

/** Connects this window with its detached tables, or with the main window that it shows a table of. */
export function createTableChannel(context: TableChannelContext) {
  const { detached, syncId, views } = context;
  const channel = syncId ? new BroadcastChannel(`zirivez-tables:${syncId}`) : undefined;
  let answeredAt = -Infinity;

  function answer({ view, revision }: TableRequest): void {
    const table = views.get(view);
    if (!table) return;
    const market = context.market();
    const data: TableData = {
      type: 'table-data',
      view,
      connected: market !== undefined,
      replay: market?.replayTime !== undefined,
      feedDown: market?.contract !== undefined && market.feedReady === false,
      contract: market?.contract?.name,
      content: table.answer(revision),
    };
    channel?.postMessage(data);
  }

  function receive({ view, connected, replay, feedDown, contract, content }: TableData): void {
    if (view !== detached) return;
    answeredAt = performance.now();
    const state = replay ? 'Replay' : 'Synchronisé';
    if (!connected) context.status('Fenêtre principale déconnectée', 'warn');
    else if (feedDown && !replay) context.status(`${state} · ${contract} · flux non connecté`, 'warn');
    else context.status(`${state} · ${contract ?? 'chargement du contrat'}`, 'ok');
    views.get(view)?.draw(content);
  }

  channel?.addEventListener('message', ({ data }: MessageEvent<TableRequest | TableData | OverlayChange>) => {
    if (detached) {
      if (data?.type === 'table-data') receive(data);
    } else if (data?.type === 'table-request') answer(data);
    else if (data?.type === 'overlay-change' && typeof data.checked === 'boolean')
      context.changeOverlay(data);
  });

  return {
    /** Asks the main window for the table of this one. */
    requestTable(): void {
      if (!detached) return;
      if (performance.now() - answeredAt > patience) context.status(waitingForMain, 'warn');
      const revision = views.get(detached)?.revision?.() ?? -1;
      const request: TableRequest = { type: 'table-request', view: detached, revision };
      channel?.postMessage(request);
    },
    /** Tells the main window of a choice made here. */
    sendOverlayChange(change: Omit<OverlayChange, 'type'>): void {
      channel?.postMessage({ type: 'overlay-change', ...change } satisfies OverlayChange);
    },
  };
}
