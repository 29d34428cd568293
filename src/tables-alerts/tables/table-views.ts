import { $ } from '../../shell/lookup';

/** What the trader chose to see in the tables. */
export interface TableViews {
  /** The candle table shows the sessions, not the units. */
  readonly sessionMode: boolean;
  readonly miniCandleView: 'time' | 'session';
  /** The multiple of the usual volume or range that counts as abnormal. */
  ratioLimit(): number;
  showSessionMode(enabled: boolean): void;
  selectMiniCandleView(view: unknown): void;
  /** Shows the exponential averages, or the simple ones. */
  showAverageMode(showEma: boolean): void;
  /** Brings back the stored choices. */
  restore(stored: Record<string, unknown>): void;
  /** Takes over what counts in all windows; what is on view belongs to each. */
  follow(stored: Record<string, unknown>): void;
}

/** The stored choices of the tables. */
export const tableSettings = ['ratioLimit', 'sessionMode', 'miniCandleView', 'emaMode', 'variationOpen'];

const ratioLimits = ['1.5', '2', '3'];

/** Connects the buttons, tabs and fields that choose what the tables show. */
export function createTableViews(calls: {
  /** Stores a choice; a window with a single table stores none of its views. */
  save(choice: Record<string, unknown>): void;
  /** Redraws the tables at once. */
  redraw(): void;
  /** The sessions have just come into view. */
  needSessions(): void;
  /** The variation table has just been opened. */
  variationOpened(): void;
}): TableViews {
  const ratio = $<HTMLSelectElement>('ratio-limit')!;
  const flip = $<HTMLButtonElement>('market-flip')!;
  const averageFlip = $<HTMLButtonElement>('average-flip')!;
  const variation = $<HTMLDetailsElement>('variation-menu')!;
  const tabs = ['mini-candles-time', 'mini-candles-session'].map(id => $<HTMLButtonElement>(id)!);
  let sessionMode = false;
  let emaMode = false;
  let miniCandleView: TableViews['miniCandleView'] = 'time';

  const views: TableViews = {
    get sessionMode() {
      return sessionMode;
    },
    get miniCandleView() {
      return miniCandleView;
    },
    ratioLimit: () => Number(ratio.value) || 1.5,
    showSessionMode(enabled) {
      sessionMode = enabled;
      $('timeframe-view')!.hidden = enabled;
      $('session-view')!.hidden = !enabled;
      $('market-title')!.textContent = enabled ? 'Sessions de marché' : 'Bougies et alertes';
      flip.textContent = enabled ? 'Vue unités' : 'Vue sessions';
      flip.setAttribute('aria-pressed', String(enabled));
      if (enabled) calls.needSessions();
    },
    selectMiniCandleView(view) {
      miniCandleView = view === 'session' ? 'session' : 'time';
      for (const [i, tab] of tabs.entries()) {
        const selected = (i === 1) === (miniCandleView === 'session');
        tab.setAttribute('aria-selected', String(selected));
        tab.tabIndex = selected ? 0 : -1;
        $(tab.getAttribute('aria-controls')!)!.hidden = !selected;
      }
      if (miniCandleView === 'session') calls.needSessions();
    },
    showAverageMode(showEma) {
      emaMode = showEma;
      $('sma-view')!.hidden = showEma;
      $('ema-view')!.hidden = !showEma;
      $('averages-title')!.textContent = showEma
        ? 'Moyennes mobiles exponentielles (EMA)'
        : 'Moyennes mobiles simples (SMA)';
      averageFlip.textContent = showEma ? 'Vue SMA' : 'Vue EMA';
    },
    follow({ ratioLimit }) {
      if (ratioLimits.some(limit => limit === ratioLimit)) ratio.value = ratioLimit as string;
    },
    restore(stored) {
      views.follow(stored);
      views.showSessionMode(stored.sessionMode === true);
      views.selectMiniCandleView(stored.miniCandleView);
      views.showAverageMode(stored.emaMode === true);
      variation.open = stored.variationOpen !== false;
      let { open } = variation;
      variation.addEventListener('toggle', () => {
        // The page tells of the restored state too, a moment later.
        if (variation.open === open) return;
        open = variation.open;
        calls.save({ variationOpen: open });
        if (open) calls.variationOpened();
      });
    },
  };

  ratio.addEventListener('change', () => {
    calls.save({ ratioLimit: ratio.value });
    calls.redraw();
  });
  flip.addEventListener('click', () => {
    views.showSessionMode(!sessionMode);
    calls.save({ sessionMode });
    calls.redraw();
  });
  averageFlip.addEventListener('click', () => {
    views.showAverageMode(!emaMode);
    calls.save({ emaMode });
  });
  for (const [i, tab] of tabs.entries()) {
    tab.addEventListener('click', () => {
      views.selectMiniCandleView(i === 1 ? 'session' : 'time');
      calls.save({ miniCandleView });
      calls.redraw();
    });
    tab.addEventListener('keydown', event => {
      const target = { ArrowLeft: 1 - i, ArrowRight: 1 - i, Home: 0, End: 1 }[event.key];
      if (target === undefined) return;
      event.preventDefault();
      tabs[target].click();
      tabs[target].focus();
    });
  }
  return views;
}
