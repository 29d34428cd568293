import type { LoadOptions } from '../../nasdaq100/fundamentals/finviz-loader';
import type { FundamentalsProgress } from '../../nasdaq100/fundamentals/queue';
import type { NasdaqView } from '../../nasdaq100/nasdaq100';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** Loads the figures of the Nasdaq-100 companies; always ends with how that stands. */
    loadFundamentals?(options?: LoadOptions): Promise<FundamentalsProgress>;
  }
}

/** Connects the Nasdaq-100 view; its module is loaded when the trader first opens it. */
export function wireNasdaq100(panel: Panel): void {
  const { mode } = panel;
  if (mode.detached) return;
  const dialog = $<HTMLDialogElement>('nasdaq100-dialog')!;

  let view: Promise<NasdaqView> | undefined;
  async function build(): Promise<NasdaqView> {
    const { setupNasdaq100 } = await import('../../nasdaq100/nasdaq100');
    const openFinviz = mode.showProviderLogins ? () => panel.finviz?.open() : undefined;
    const built = setupNasdaq100($('nasdaq100-content')!, { dialog, openFinviz });
    if (mode.showProviderLogins) void guard('company sources', () => buildSources(panel));
    return built;
  }
  const load = () => (view ??= build());

  $('chart-open-nasdaq100')!.addEventListener('click', async () => (await load()).open());
  // On the phone no calendar is read.
  if (!mode.android) panel.openEarningsCalendar = async () => (await load()).openEarnings();
  panel.loadFundamentals = async options => (await load()).fundamentals.load(options);
}

/** Lets the trader choose, below the view, where the journal's company figures come from. */
async function buildSources({ earnings, providerHealth }: Panel): Promise<void> {
  const { setupJournalSources } = await import('../../nasdaq100/sources/journal-sources');
  const { createAlphaSource, createSecSource } = await import('../../nasdaq100/sources/source');
  const section = $<HTMLDetailsElement>('journal-fundamental-sources')!;
  const alpha =
    earnings &&
    createAlphaSource(earnings.alphaVantageCredential, at =>
      providerHealth?.set('alpha', 'stable', 'Fondamentaux reçus d’Alpha Vantage.', at),
    );
  const sources = setupJournalSources(section, contact => ({
    ...(alpha && { alpha }),
    sec: createSecSource(contact),
  }));
  earnings?.earningsChanges.addEventListener('credentials', () => sources.credentialsChanged('alpha'));
  section.hidden = false;
}
