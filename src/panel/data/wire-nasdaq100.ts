/*
 * Puts the Nasdaq-100 view behind its button and gives the panel two functions: one opens the
 * earnings calendar, the other loads the journal's company figures. View, sources and collector
 * are each built by a dynamic import at first need, and the promise of each build is kept so that
 * later calls share it. Opening the view also starts building the sources where provider logins
 * are shown. A detached window gets none of this.
 */
import type { NasdaqView } from '../../nasdaq100/nasdaq100';
import { onEodhdKeyChange } from '../../providers/eodhd/access';
import type { EodhdCollectProgress } from '../../providers/eodhd/fundamentals/collector';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /**
     * Loads the journal's company figures in the background: from the chosen source, or from EODHD, which then becomes
     * it. Only a click may lead here.
     */
    loadFundamentals?(options?: {
      provider?: 'eodhd';
      onProgress?(progress: EodhdCollectProgress): void;
    }): Promise<EodhdCollectProgress | undefined>;
  }
}

/** Connects the Nasdaq-100 view; its module is loaded when the trader first opens it. */
export function wireNasdaq100(panel: Panel): void {
  const { mode } = panel;
  if (mode.detached) return;
  const dialog = $<HTMLDialogElement>('nasdaq100-dialog')!;

  let sources: ReturnType<typeof buildSources> | undefined;
  let collector: ReturnType<typeof buildCollector> | undefined;
  // The promise is kept, not its result: a second call while the modules still load joins the same
  // build, so the listeners in buildSources aren't added twice.
  const loadSources = () => (sources ??= buildSources(panel));

  let view: Promise<NasdaqView> | undefined;
  async function build(): Promise<NasdaqView> {
    const { setupNasdaq100 } = await import('../../nasdaq100/nasdaq100');
    // Finviz is looked up at the click, so it may be wired after this function has run.
    const openFinviz = mode.showProviderLogins ? () => panel.finviz?.open() : undefined;
    const built = setupNasdaq100($('nasdaq100-content')!, { dialog, openFinviz });
    // Not awaited, so the view can open before its sources are ready.
    if (mode.showProviderLogins) void guard('company sources', loadSources);
    return built;
  }
  const load = () => (view ??= build());

  $('chart-open-nasdaq100')!.addEventListener('click', async () => (await load()).open());
  // On the phone no calendar is read.
  if (!mode.android) panel.openEarningsCalendar = async () => (await load()).openEarnings();
  // 'eodhd' goes straight to the collector, which is itself a function; anything else, a call
  // without options included, goes to load() of the sources.
  panel.loadFundamentals = async ({ provider, onProgress } = {}) =>
    provider === 'eodhd'
      ? (await (collector ??= buildCollector(panel)))(onProgress)
      : (await loadSources()).load(onProgress);
}

async function buildCollector(panel: Panel) {
  const { createEodhdJournalFundamentals } = await import('../../providers/eodhd/fundamentals/collector');
  const { companyRecords } = await import('../../providers/fundamentals/loading/store');
  // One signal serves the collector for the life of the page and is aborted when the page hides.
  const life = new AbortController();
  panel.onPageHide('EODHD fundamentals', () => life.abort());
  return createEodhdJournalFundamentals(companyRecords(), life.signal);
}

/** Lets the trader choose, below the view, where the journal's company figures come from. */
async function buildSources({ earnings, providerHealth, mode }: Panel) {
  const { setupJournalSources } = await import('../../nasdaq100/sources/journal-sources');
  const { createAlphaSource, createSecSource, eodhdSource } = await import('../../nasdaq100/sources/source');
  const section = $<HTMLDetailsElement>('journal-fundamental-sources')!;
  const alpha =
    earnings &&
    createAlphaSource(earnings.alphaVantageCredential, at =>
      providerHealth?.set('alpha', 'stable', 'Fondamentaux reçus d’Alpha Vantage.', at),
    );
  // Without earnings, alpha is undefined and the spread adds no key, so the list then holds just
  // sec and eodhd.
  const sources = setupJournalSources(section, contact => ({
    ...(alpha && { alpha }),
    sec: createSecSource(contact),
    eodhd: eodhdSource,
  }));
  earnings?.earningsChanges.addEventListener('credentials', () => sources.credentialsChanged('alpha'));
  onEodhdKeyChange(() => sources.credentialsChanged('eodhd'));
  // Hiding the section doesn't undo the wiring: loadFundamentals still works through these
  // sources.
  section.hidden = !mode.showProviderLogins;
  return sources;
}
