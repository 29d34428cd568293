import type { ChartInput } from '../../chart/types';
import type { NewsArticle } from '../../news/types';
import { finvizLane } from '../../providers/finviz/chart-events/lane';
import { createOverlayReader } from '../../providers/finviz/chart-events/overlay';
import type { FinvizFeedName, FinvizReading } from '../../providers/finviz/feeds';
import type { CompanyNewsScope } from '../../providers/finviz/news/company-news';
import { combineFinvizHeadlines } from '../../providers/finviz/news/merge';
import { type NewsSourceStatus, readFinvizNewsStatus } from '../../providers/finviz/news/status';
import { createEventChoice, type FinvizEventChoice } from '../../providers/finviz/picker/event-choice';
import { createEventPicker, type FinvizEventPicker } from '../../providers/finviz/picker/event-picker';
import { createQuoteTable } from '../../providers/finviz/quote-table';
import type { FinvizScreenerSnapshot } from '../../providers/finviz/screener';
import { type FinvizSettings, mountFinvizSettings } from '../../providers/finviz/settings';
import { isNqHistoryContract } from '../../recognition/archive/nq-contract';
import { whole } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { passOrder } from '../../tables-alerts/panel-pass';
import type { Panel } from '../panel';

/** What Finviz gives to the other features of a window. */
export interface PanelFinviz {
  /** The last screener export. */
  screener(): FinvizScreenerSnapshot | undefined;
  /** How a feed stands and what it last brought. */
  read<Name extends FinvizFeedName>(name: Name): FinvizReading<Name>;
  /** The news of the market and of the followed companies, newest first. */
  headlines(): readonly NewsArticle[];
  /** How the news stand, for the list of news sources. */
  newsStatus(): NewsSourceStatus;
  /** Reads the news now; asks the trader first where Finviz isn't open yet. Only a click may lead here. */
  refreshNews(): Promise<void>;
  /** Opens the dialog in which the trader enters his access. */
  open(): void;
}

declare module '../panel' {
  interface Panel {
    /** Absent where the trader can't enter his access. */
    finviz?: PanelFinviz;
    /** Whose company news the open news views want from a provider, with the weights that they use. */
    companyNewsScope?(
      provider: 'finviz',
    ): { scope: CompanyNewsScope; weights?: ReadonlyMap<string, number> } | undefined;
    /** The Finviz headlines or the state of their feeds have changed. */
    finvizNewsChanged?(): void;
  }
}

/** Connects the Finviz data with their dialog, the chart and all who read them. */
export function wireFinviz(panel: Panel): void {
  if (!panel.mode.showProviderLogins) return;
  const events = wireEvents(panel);
  const renderFinvizQuotes = createQuoteTable();
  const headlines = createHeadlines(() => settings);

  const settings = mountFinvizSettings({
    local: panel.local,
    session: panel.session,
    quoteSymbols: events.choice.topTenSymbols,
    eventSymbols: events.symbols,
    changed(what) {
      if (what === 'corporate') panel.scheduleChartRender();
      else if (what === 'quotes') renderFinvizQuotes(settings.read('quotes'), settings.hasAccess());
      else panel.scheduleRender();
      if (what === 'screener') panel.refreshApiData?.();
      if (what === 'news' || what === 'companyNews') panel.finvizNewsChanged?.();
    },
  });
  events.start(settings);
  panel.onPageHide('finviz', settings.dispose);
  panel.pass?.add(passOrder.settings, 'finviz news scope', () => {
    const { scope, weights } = panel.companyNewsScope?.('finviz') ?? {};
    settings.setNewsScope(scope, weights);
  });

  const newsStatus = () =>
    readFinvizNewsStatus(
      settings.read('news'),
      settings.read('companyNews'),
      headlines().length,
      settings.companyNewsStatus(),
      Date.now(),
    );
  const open = wireDialog(settings);
  panel.finviz = {
    screener: settings.snapshot,
    read: settings.read,
    headlines,
    newsStatus,
    async refreshNews() {
      const isClosed = ['idle', 'permission', 'rights'].includes(settings.read('news').state);
      const asks = isClosed || settings.companyNewsStatus()?.state === 'permission';
      await (asks ? settings.enablePublicNews() : settings.refreshNews());
    },
    open,
  };
  panel.providerConnections?.set('finviz', { open, state: () => connectionState(settings.snapshot()) });
}

function connectionState(snapshot: FinvizScreenerSnapshot | undefined) {
  return snapshot
    ? {
        state: 'configured' as const,
        label: 'Relevé disponible',
        message: `${whole(snapshot.rows.length)} titres dans le dernier relevé Finviz.`,
      }
    : {
        state: 'missing' as const,
        label: 'À configurer',
        message: 'Configure l’accès Finviz ou importe un CSV du Screener.',
      };
}

/** Joins the headlines of both news feeds, once for each pair of their readings. */
function createHeadlines(settings: () => FinvizSettings): () => readonly NewsArticle[] {
  let joined: readonly NewsArticle[] = [];
  let sources: unknown[] = [];
  return () => {
    const market = settings().read('news').snapshot;
    const companies = settings().read('companyNews').snapshot;
    if (market !== sources[0] || companies !== sources[1]) {
      sources = [market, companies];
      joined = combineFinvizHeadlines(market, companies);
    }
    return joined;
  };
}

function wireDialog(settings: FinvizSettings): () => void {
  const dialog = $<HTMLDialogElement>('finviz-dialog')!;
  const access = $<HTMLInputElement>('finviz-access')!;
  const open = () => {
    if (!dialog.open) dialog.showModal();
    access.focus();
  };
  dialog.addEventListener('close', () => {
    access.value = '';
  });
  const opener = $('open-finviz-fundamentals')!;
  opener.hidden = false;
  opener.addEventListener('click', open);
  $('chart-finviz-refresh')!.addEventListener('click', () => void settings.refreshCorporate());
  return open;
}

/** Puts the corporate events on the chart, with the controls by which the trader chooses among them. */
function wireEvents(panel: Panel) {
  const toggle = $<HTMLInputElement>('chart-finviz-toggle')!;
  const dialog = $<HTMLDialogElement>('chart-finviz-picker-dialog')!;
  let picker: FinvizEventPicker | undefined;
  let settings: FinvizSettings | undefined;

  const choice: FinvizEventChoice = createEventChoice(panel.local, () => {
    reader.forget();
    if (dialog.open) picker?.draw();
    panel.scheduleChartRender();
  });
  const reader = createOverlayReader(choice);
  panel.onPageHide('finviz events', choice.dispose);

  function overlay({ contract }: ChartInput) {
    const applies = Boolean(contract?.kind) || isNqHistoryContract(contract);
    $('chart-finviz-controls')!.hidden = !applies;
    $('chart-finviz-quote-feed')!.hidden = !applies || panel.replayMarket !== undefined;
    if (!applies && dialog.open) dialog.close();
    if (!applies || !toggle.checked) return undefined;
    const symbol = contract?.kind === 'stock' ? contract.name : undefined;
    return reader.readFinvizOverlay(settings?.read('corporate').snapshot, symbol);
  }
  panel.chart?.layer(finvizLane({ overlay, state: () => settings?.read('corporate').state ?? 'idle' }));

  $('chart-finviz-daily')!.addEventListener('click', () => panel.chart?.setChartUnit('1d'));
  $('chart-finviz-open-picker')!.addEventListener('click', () => {
    picker ??= createEventPicker(choice);
    picker.draw();
    if (!dialog.open) dialog.showModal();
    picker.focus();
  });
  toggle.addEventListener('change', () => {
    panel.settings.save({ chartFinvizEvents: toggle.checked });
    panel.scheduleChartRender();
  });
  panel.settings.add({
    name: 'finviz events',
    keys: ['chartFinvizEvents'],
    restore({ chartFinvizEvents }) {
      toggle.checked = chartFinvizEvents !== false;
    },
  });

  return {
    choice,
    /** The companies whose analysts matter most: the shown stock, those chosen, the heaviest. */
    symbols() {
      const { kind, name } = panel.displayMarket()?.contract ?? {};
      const chosen = (['earnings', 'dividend', 'rating'] as const).flatMap(
        one => choice.selection(one) ?? [],
      );
      return [
        ...new Set([...(kind === 'stock' && name ? [name] : []), ...chosen, ...choice.topTenSymbols()]),
      ];
    },
    start(started: FinvizSettings) {
      settings = started;
    },
  };
}
