import { ibkrRelaySessionKey } from '../../feeds/relays/relay-http';
import { guard } from '../../shell/guard';
import type { StorageArea } from '../../shell/host';
import { paintAttribute, paintText } from '../../shell/paint';
import { after } from '../../shell/worker-clock';
import { type CompanyWish, companyWish } from '../model/company-scope';
import { desktopSources } from '../sources/desktop';
import { createIbkrNewsClient } from '../sources/relay/client';
import { type IbkrNewsConnection, ibkrNewsConnection } from '../sources/relay/connection';
import {
  emptyNewsSnapshot,
  type NewsTransport,
  type RelayNewsProvider,
  type RelayNewsSnapshot,
} from '../sources/relay/snapshot';
import { feedStatus, relayDiagnostics, relayMessage } from './feed-status';
import type { NewsHub } from './hub';
import { createNewsSection, type SectionParts } from './section';

/** What the desktop's own sources need of the other features. */
export interface DesktopNewsParts extends Pick<SectionParts, 'readReplay' | 'onScopeChange'> {
  session: StorageArea;
  /** Something outside the section wants live news. */
  needed(): boolean;
  /** What the sources of other features say of themselves. */
  extraStatus(): string;
  onSnapshot(snapshot: RelayNewsSnapshot): void;
  onTransport(transport: NewsTransport): void;
  /** Brings the section into sight. */
  openPanel(): Promise<void>;
}

/** The sources that only the desktop has, and the section that shows them. */
export interface DesktopNews {
  /** Runs a round of the sources at once. */
  refresh(): Promise<void>;
  /** Draws the section, when it is open. */
  draw(): void;
  relay(): RelayNewsSnapshot;
  /** Opens the section on all news of a source. */
  showSource(source: string): void;
  /** The same for a provider of the relay; false when there is no such provider. */
  showProvider(provider: string): boolean;
  connectProvider(provider?: RelayNewsProvider): Promise<void>;
  newsConnection(now: number): IbkrNewsConnection;
  companyScope(): CompanyWish | undefined;
  dispose(): void;
}

/** How far back the section lists. */
export const sectionMinutes = 36 * 60;

/**
 * Builds the relay's client, the wires and the public feeds, and keeps them publishing into the hub. Despite the name
 * IBKR is only one of them.
 */
export function setupIbkrNews(
  section: HTMLDetailsElement,
  hub: NewsHub,
  parts: DesktopNewsParts,
): DesktopNews {
  const find = (name: string) => section.querySelector<HTMLElement>(`[data-ibkr-news-${name}]`)!;
  let relay: RelayNewsSnapshot = emptyNewsSnapshot;
  let transport: NewsTransport | undefined;
  let feedsAnswered = false;
  let round: Promise<void> | undefined;
  let forgetNext = () => {};
  let isDisposed = false;

  const isNeeded = () => section.open || parts.needed();
  const view = createNewsSection(section, hub, {
    ...parts,
    providers: () => relay.providers,
    status: () => feedStatus(hub, relay, feedsAnswered, parts.extraStatus(), Date.now()),
  });
  const refreshers = desktopSources.map(({ key, create }) =>
    create(section, items => {
      feedsAnswered ||= key === 'public';
      hub.publish(key, items);
    }),
  );

  function keep(state: RelayNewsSnapshot): void {
    // Readers tell by its identity that the providers are the same.
    const isSame = JSON.stringify(state.providers) === JSON.stringify(relay.providers);
    relay = { ...state, providers: isSame ? relay.providers : state.providers };
    paintText(find('status'), relayDiagnostics(relay));
    hub.publish('relay', relay.headlines);
  }

  const client = createIbkrNewsClient({
    needed: isNeeded,
    receive(state) {
      keep({ ...state, message: relayMessage(state) });
      parts.onSnapshot(relay);
    },
    status(told) {
      transport = told;
      paintText(find('transport'), told.message);
      paintAttribute(find('transport'), 'data-state', told.kind);
      if (told.kind === 'error' || told.kind === 'offline')
        keep({ ...relay, connected: false, message: told.message });
      parts.onTransport(told);
    },
  });

  async function askAll(): Promise<void> {
    if (!isNeeded()) return;
    view.draw();
    // Each keeps its own cadence, and none waits for another.
    for (const ask of refreshers) void guard('news source', ask);
    await client.tick();
    view.draw();
  }

  function refresh(): Promise<void> {
    forgetNext();
    round ??= askAll().finally(() => {
      round = undefined;
      const pause = !section.open ? 15_000 : hub.merged().length ? 3500 : 1200;
      if (!isDisposed) forgetNext = after(pause, poll);
    });
    return round;
  }
  const poll = () => void guard('news', refresh);

  async function showSource(source: string): Promise<void> {
    view.choose({ source, category: '' });
    await parts.openPanel();
    section.open = true;
    view.draw();
    section.scrollIntoView({ block: 'nearest' });
    poll();
  }

  section.addEventListener('toggle', () => {
    view.draw();
    poll();
    parts.onScopeChange();
  });
  parts.session.onChanged.addListener(changes => ibkrRelaySessionKey in changes && poll());

  return {
    refresh,
    draw: view.draw,
    relay: () => relay,
    showSource: source => void showSource(source),
    showProvider(provider) {
      const isKnown =
        provider === 'BZ' || provider === 'DOWJONES' || Object.hasOwn(relay.providers, provider);
      if (isKnown) void showSource(`ibkr:${provider}`);
      return isKnown;
    },
    connectProvider: client.reconnect,
    newsConnection: now => ibkrNewsConnection(relay, transport, now),
    companyScope: () =>
      section.open ? companyWish(view.filter().category, sectionMinutes, view.filter().source) : undefined,
    dispose() {
      isDisposed = true;
      forgetNext();
      client.close();
    },
  };
}
