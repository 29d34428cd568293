import { $ } from '../../shell/lookup';
import { paintAttribute } from '../../shell/paint';

/** What the display switches need. */
export interface DisplayTogglesContext {
  /** Whether the journal itself wants its forecast shown, until the trader chooses. */
  journalPredictions(): boolean;
  save(values: Record<string, unknown>): void;
  requestChart(): void;
  requestPanel(): void;
}

/** The stored settings of the display switches. */
export const displayToggleKeys = ['chartForecastVisible', 'chartJournalPredictionsVisible'];

/** The switches of the forecast (key F) and of the journal's forecast (key P) on the chart. */
export interface DisplayToggles {
  readonly chartForecastVisible: boolean;
  /** Brings the journal's switch in line and tells whether its forecast is shown. */
  syncChartJournalPredictionsToggle(): boolean;
  restore(stored: Readonly<Record<string, unknown>>): void;
  /** Takes over what another window has stored. */
  follow(stored: Readonly<Record<string, unknown>>): void;
}

/** Connects both switches with their buttons and keys. */
export function setupDisplayToggles(context: DisplayTogglesContext): DisplayToggles {
  const forecast = $<HTMLButtonElement>('chart-forecast-toggle')!;
  const predictions = $<HTMLButtonElement>('chart-journal-predictions-toggle')!;
  let chartForecastVisible = true;
  let chartForecastEdited = false;
  let predictionsChoice: boolean | undefined;

  const show = (button: HTMLElement, shown: boolean, what: string) => {
    paintAttribute(button, 'aria-pressed', String(shown));
    paintAttribute(button, 'title', `${shown ? 'Masquer' : 'Afficher'} ${what}`);
  };
  function setChartForecastVisible(visible: boolean): void {
    chartForecastVisible = visible;
    show(forecast, visible, 'le forecast (F)');
  }
  function syncChartJournalPredictionsToggle(): boolean {
    const shown = predictionsChoice ?? context.journalPredictions();
    show(predictions, shown, 'la prévision du Journal (P)');
    return shown;
  }
  setChartForecastVisible(true);
  syncChartJournalPredictionsToggle();

  forecast.addEventListener('click', () => {
    chartForecastEdited = true;
    setChartForecastVisible(!chartForecastVisible);
    context.save({ chartForecastVisible });
    context.requestChart();
  });
  predictions.addEventListener('click', () => {
    predictionsChoice = !syncChartJournalPredictionsToggle();
    syncChartJournalPredictionsToggle();
    context.save({ chartJournalPredictionsVisible: predictionsChoice });
    context.requestPanel();
    context.requestChart();
  });
  document.addEventListener('keydown', event => {
    // Asked first: a field that the browser fills in sends key events without a key.
    if (!isShortcut(event)) return;
    const button = { f: forecast, p: predictions }[event.key.toLowerCase()];
    if (!button || button.closest('[hidden]')) return;
    event.preventDefault();
    button.click();
  });

  return {
    get chartForecastVisible() {
      return chartForecastVisible;
    },
    syncChartJournalPredictionsToggle,
    restore(stored) {
      if (!chartForecastEdited) setChartForecastVisible(stored.chartForecastVisible !== false);
      const { chartJournalPredictionsVisible: choice } = stored;
      if (typeof choice === 'boolean') predictionsChoice ??= choice;
      syncChartJournalPredictionsToggle();
    },
    follow(stored) {
      setChartForecastVisible(stored.chartForecastVisible !== false);
      predictionsChoice = stored.chartJournalPredictionsVisible as typeof predictionsChoice;
      syncChartJournalPredictionsToggle();
    },
  };
}

const fields = 'input, textarea, select, [role="textbox"]';

/** Whether a letter is meant for the chart and not for a field, a dialog or the browser. */
function isShortcut(event: KeyboardEvent): boolean {
  if (event.defaultPrevented || event.repeat || event.isComposing) return false;
  if (event.ctrlKey || event.altKey || event.metaKey) return false;
  const { target } = event;
  if (target instanceof HTMLElement && (target.isContentEditable || target.closest(fields))) return false;
  return !document.querySelector('dialog:modal') && $('live-chart')!.checkVisibility();
}

/** The boxes that add something to the candles, and how they stand until the trader changes one. */
const usualBoxes = {
  chartVolume: ['chart-volume', false],
  chartFootprint: ['chart-footprint', false],
  chartVolumeBubbles: ['chart-volume-bubbles', true],
  chartSessionSeparators: ['chart-session-separators', false],
} as const;

/** The stored settings of those boxes. */
export const displayBoxKeys = Object.keys(usualBoxes);

/** Connects the boxes of the volume and of the session lines. Gives back what brings them in line with the storage. */
export function setupDisplayBoxes(
  changed: (changes: Record<string, unknown>) => void,
): (stored: Readonly<Record<string, unknown>>) => void {
  const boxes = Object.entries(usualBoxes).map(([key, [id, usual]]) => ({
    key,
    usual,
    input: $<HTMLInputElement>(id)!,
  }));
  for (const { key, input } of boxes) {
    // The others are stored with it: what the trader leaves as it is stays so, whatever is usual later.
    const stay = boxes.map(other => [other.key, (stored: unknown) => stored ?? other.input.checked]);
    input.addEventListener('change', () => changed({ ...Object.fromEntries(stay), [key]: input.checked }));
  }
  return stored => {
    for (const { key, usual, input } of boxes)
      input.checked = usual ? stored[key] !== false : stored[key] === true;
  };
}
