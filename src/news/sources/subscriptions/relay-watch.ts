import { every } from '../../../shell/worker-clock';
import type { NewsTransport, RelayNewsProvider, RelayNewsSnapshot } from '../relay/snapshot';

/** What a subscription's dialog asks of the rest of the window. */
export interface SubscriptionNeeds {
  connectNews(provider: RelayNewsProvider): Promise<void> | undefined;
  refreshNews(): void;
  showNews(provider: RelayNewsProvider): void;
  openIbkr(): void;
  /** What the dialog tells of its subscription has changed. */
  onChange(): void;
}

/** What a dialog last heard of the relay. */
export interface RelayWatch {
  heard: { snapshot?: RelayNewsSnapshot; receivedAt?: number; transport?: NewsTransport };
  updateSnapshot(snapshot: RelayNewsSnapshot): void;
  updateTransport(transport: NewsTransport | undefined): void;
}

/** Keeps what the relay tells; `changed` also runs every five seconds, since a state grows stale by itself. */
export function watchRelay(changed: () => void): RelayWatch {
  const heard: RelayWatch['heard'] = {};
  addEventListener('pagehide', every(5000, changed));
  return {
    heard,
    updateSnapshot(snapshot) {
      Object.assign(heard, { snapshot, receivedAt: Date.now() });
      changed();
    },
    updateTransport(transport) {
      heard.transport = transport;
      changed();
    },
  };
}

/** The transport of a dialog whose own check has failed. */
export const failedCheck: NewsTransport = {
  kind: 'error',
  message: 'Vérification impossible. Vérifie la connexion Comptes IBKR.',
  lastPacket: 0,
};

/** Lets a button close its dialog before it leads elsewhere. */
export function leaveBy(button: HTMLElement, next: () => void = () => {}): void {
  button.addEventListener('click', () => {
    button.closest('dialog')!.close();
    next();
  });
}
