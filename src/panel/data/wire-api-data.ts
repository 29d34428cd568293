import type { ProviderAccessState } from '../../providers/api-data/access-state';
import type { ApiDataDialog, IntegrationAction } from '../../providers/api-data/dialog';
import type { ProviderId } from '../../providers/api-data/registry';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

/** A provider's connection that another feature keeps, as the "API Data" dialog shows it. */
export interface ProviderConnection {
  /** Opens the window of the connection. */
  open?(): void;
  /** How it stands; undefined leaves that to the dialog. */
  state?(): ProviderAccessState | undefined;
  /** Opens the views that live on the saved key. */
  integrations?: Partial<Record<IntegrationAction, () => void>>;
}

declare module '../panel' {
  interface Panel {
    /** Each feature that keeps a provider's connection enters it here. */
    providerConnections?: Map<ProviderId, ProviderConnection>;
    /** Shows in the "API Data" dialog what changed in one of these connections. */
    refreshApiData?(): void;
  }
}

/** Connects the "API Data" dialog; its module is loaded when the trader first opens it. */
export function wireApiData(panel: Panel): void {
  const connections = new Map<ProviderId, ProviderConnection>();
  panel.providerConnections = connections;
  if (!panel.mode.showProviderLogins) return;

  let dialog: Promise<ApiDataDialog> | undefined;
  async function build(): Promise<ApiDataDialog> {
    const { setupZurAzir } = await import('../../providers/api-data/dialog');
    const built = setupZurAzir(panel.local, {
      existing: id => connections.get(id)?.open,
      integration: action => connections.get('eodhd')?.integrations?.[action],
      readExistingState: id => connections.get(id)?.state?.(),
    });
    panel.refreshApiData = built.refreshStatus;
    return built;
  }

  const opener = $('open-api-data')!;
  opener.hidden = false;
  opener.addEventListener('click', async () => {
    dialog ??= build();
    (await dialog).open();
  });
}
