import {
  type DisplayToggles,
  displayBoxKeys,
  displayToggleKeys,
  setupDisplayBoxes,
  setupDisplayToggles,
} from '../../chart/controls/display-toggles';
import { sessionSeparatorKeys, setupSessionSeparators } from '../../chart/controls/session-separators';
import { setupChartPointer } from '../../chart/pointer';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

/** Order in which the tools of the chart claim a press. */
export const toolOrder = {
  /** Picks a price for a study. */
  pick: 10,
  /** Moves an order line. */
  orders: 20,
  priceCursor: 30,
} as const;

declare module '../panel' {
  interface Panel {
    /** Whether the forecasts are shown on the chart. */
    displayToggles?: DisplayToggles;
    /** The journal's own setting for showing its forecast on the chart. */
    journalPredictionsVisible?(): boolean;
  }
}

/** Connects the price cursor and the switches of what the chart shows beside its candles. */
export function wireChartPointer(panel: Panel): void {
  const { chart, settings, scheduleChartRender } = panel;
  if (!chart) return;
  const pointer = setupChartPointer(chart.view, scheduleChartRender);
  chart.tool(toolOrder.priceCursor, pointer.tool);
  chart.hook('navigate', pointer.showHint);

  const toggles = setupDisplayToggles({
    journalPredictions: () => panel.journalPredictionsVisible?.() ?? false,
    save: settings.save,
    requestChart: scheduleChartRender,
    requestPanel: panel.scheduleRender,
  });
  panel.displayToggles = toggles;
  chart.hook('journal', () => void toggles.syncChartJournalPredictionsToggle());

  const takeBoxes = setupDisplayBoxes(changes => {
    settings.save(changes);
    scheduleChartRender();
  });
  const sessionLines = setupSessionSeparators({ save: settings.save, requestChart: scheduleChartRender });
  const separatorsShown = $<HTMLInputElement>('chart-session-separators')!;
  panel.sessionSeparators = () => (separatorsShown.checked ? sessionLines.separators() : undefined);

  for (const [button, dialog] of [
    ['open-chart-volume', 'chart-volume-dialog'],
    ['open-session-colors', 'session-colors-dialog'],
  ])
    $(button)!.addEventListener('click', () => $<HTMLDialogElement>(dialog)!.showModal());

  settings.add({
    name: 'chart display',
    keys: [...displayToggleKeys, ...displayBoxKeys, ...sessionSeparatorKeys],
    restore(stored) {
      toggles.restore(stored);
      takeBoxes(stored);
      sessionLines.take(stored);
    },
    follow(stored) {
      toggles.follow(stored);
      takeBoxes(stored);
      sessionLines.take(stored);
      panel.scheduleRender();
      scheduleChartRender();
    },
  });
}
