import { type BenzingaDirect, setupBenzingaDirect } from '../../news/sources/benzinga/dialog';
import { connectAllIbkrNews } from '../../news/sources/relay/connect-all';
import type { IbkrNewsConnection } from '../../news/sources/relay/connection';
import type { NewsTransport, RelayNewsProvider, RelayNewsSnapshot } from '../../news/sources/relay/snapshot';
import { setupBenzingaIbkr } from '../../news/sources/subscriptions/benzinga-dialog';
import { type IbkrPaidNews, setupIbkrPaidNews } from '../../news/sources/subscriptions/paid-dialog';
import type { SubscriptionNeeds } from '../../news/sources/subscriptions/relay-watch';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

/** What the subscriptions need of the place where all news meet. */
export interface SubscriptionsHub {
  benzingaChanged(): void;
  /** Absent where there is no news section, and so no relay client. */
  reader?: {
    connectProvider(provider: RelayNewsProvider): Promise<void>;
    refresh(): unknown;
    showProvider(provider: RelayNewsProvider): unknown;
    showBenzingaDirect(): unknown;
    newsConnection(now: number): IbkrNewsConnection;
  };
}

/** The news that the trader subscribes to at IBKR and at Benzinga. */
export interface NewsSubscriptions {
  paid: Pick<IbkrPaidNews, 'open' | 'state'>;
  benzingaDirect: BenzingaDirect;
  /** Whether the relay's news must keep coming for them. */
  needed(): boolean;
  updateSnapshot(snapshot: RelayNewsSnapshot): void;
  updateTransport(transport: NewsTransport): void;
  /** Nothing without a relay client, and during a replay. */
  connectAllIbkrNews(): Promise<IbkrNewsConnection | undefined>;
  /** Called once; the automatic connections start then. */
  attach(hub: SubscriptionsHub): void;
}

declare module '../panel' {
  interface Panel {
    /** Absent in a detached table. */
    newsSubscriptions?: NewsSubscriptions;
  }
}

/** Connects the dialogs of the subscriptions at IBKR and Benzinga's direct stream. */
export function wireNewsSubscriptions(panel: Panel): void {
  if (panel.mode.detached) return;
  let hub: SubscriptionsHub | undefined;
  const needs: SubscriptionNeeds = {
    connectNews: provider => hub?.reader?.connectProvider(provider),
    refreshNews: () => hub?.reader?.refresh(),
    showNews: provider => hub?.reader?.showProvider(provider),
    openIbkr: () => panel.ibkr?.open(),
    onChange: () => panel.refreshApiData?.(),
  };
  const paid = setupIbkrPaidNews($, panel.settings, needs);
  const benzingaIbkr = setupBenzingaIbkr($, panel.settings, needs);
  const dialogs = [paid, benzingaIbkr];
  const benzingaDirect = setupBenzingaDirect($, {
    storage: panel,
    onChange() {
      hub?.benzingaChanged();
      needs.onChange();
    },
    showNews: () => hub?.reader?.showBenzingaDirect(),
  });

  panel.providerConnections
    ?.set('benzingaIbkr', benzingaIbkr)
    .set('dowJonesIbkr', { open: paid.open, state: () => paid.state('dowjones') })
    .set('benzingaDirect', benzingaDirect);

  panel.newsSubscriptions = {
    paid,
    benzingaDirect,
    needed: () => dialogs.some(dialog => dialog.needed()),
    updateSnapshot(snapshot) {
      for (const dialog of dialogs) dialog.updateSnapshot(snapshot);
    },
    updateTransport(transport) {
      for (const dialog of dialogs) dialog.updateTransport(transport);
    },
    async connectAllIbkrNews() {
      const reader = hub?.reader;
      if (!reader || panel.replayMarket) return undefined;
      return connectAllIbkrNews({
        ensure: () => panel.ibkr?.ensure(),
        update: code => panel.ibkr?.update(code),
        connect: () => reader.connectProvider('ALL').then(() => reader.newsConnection(Date.now())),
      });
    },
    attach(given) {
      hub = given;
      for (const dialog of dialogs) dialog.start();
    },
  };
}
