import { makeElement } from '../make-element';

/** A heading with the tools under it, named by their own id or by that of the field within them. */
type ToolGroup = readonly [title: string, ...ids: string[]];

/** What works on the chart. Open orders come first. */
export const chartToolGroups: readonly ToolGroup[] = [
  [
    'Ordres',
    'ibkr-multi',
    'open-order-journal',
    'open-zirivez-trades',
    'open-options',
    'open-dom',
    'open-time-sales',
    'chart-risk-levels',
    'chart-targets',
    'open-target-settings',
    'freeze-target-entry',
    'reset-target-entry',
  ],
  [
    'Affichage',
    'chart-fullscreen',
    'contract-favorite',
    'chart-bar-count',
    'chart-price-cursor',
    'chart-volume-menu',
    'open-session-colors',
    'chart-economic-calendar',
    'chart-news-toggle',
    'chart-equity-extended-control',
  ],
  [
    'Analyse',
    'chart-forecast-toggle',
    'chart-journal-predictions-toggle',
    'chart-open-recognition',
    'chart-fullscreen-recognition',
    'market-pot-enabled',
  ],
  ['Données', 'chart-data-feed-connect-inline', 'chart-feed-build'],
];

/** What opens something else. */
export const shortcutGroups: readonly ToolGroup[] = [
  [
    'Journal',
    'chart-market-commentary',
    'chart-fullscreen-journal',
    'chart-journal-audio-toggle',
    'chart-journal-arguments-toggle',
    'chart-open-trade-ideas',
    'chart-strategy-enabled',
    'chart-strategy-edit',
  ],
  [
    'Marchés',
    'chart-open-news-terminal',
    'open-economic-calendar',
    'chart-open-market-calendar',
    'chart-open-nasdaq100',
    'chart-open-correlation',
    'chart-open-options-analysis',
  ],
  [
    'Replay et statistiques',
    'chart-open-replay',
    'open-local-replay',
    'chart-open-backtest',
    'chart-open-stat-menu',
  ],
  ['Tableaux', 'chart-open-averages', 'chart-open-candles', 'chart-open-alerts'],
];

/** Puts the tools of a bar under small headings; what no group names stays behind them. */
export function groupTools(page: Document, bar: Element, groups: readonly ToolGroup[]): void {
  const toolOf = (id: string) => {
    const control = page.getElementById(id);
    return control?.closest('label') ?? control;
  };
  const made = groups.map(([title, ...ids]) =>
    makeElement(
      page,
      'div',
      { className: 'android-tool-group', role: 'group', ariaLabel: title },
      makeElement(page, 'h3', { ariaHidden: 'true' }, title),
      ...ids.map(toolOf).filter(tool => tool !== null),
    ),
  );
  bar.prepend(...made);
}
