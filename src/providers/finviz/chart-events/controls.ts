/*
 * Connects the switch, the picker dialog and the stored choice of events to a chart layer. On a
 * drawing the lane asks for an overlay, which is read from the corporate snapshot through the
 * trader's choice; a change of choice or switch asks for a new drawing. The snapshot comes from
 * settings handed over later through start, so the layer must cope with having none.
 */
import type { ChartInput, ChartLayer } from '../../../chart/types';
import type { Contract } from '../../../feeds/types';
import { isNqHistoryContract } from '../../../recognition/archive/nq-contract';
import type { StorageArea } from '../../../shell/host';
import { $ } from '../../../shell/lookup';
import { paintHidden } from '../../../shell/paint';
import type { Settings, StoredSettings } from '../../../shell/settings';
import { createEventChoice, type FinvizEventChoice } from '../picker/event-choice';
import { createEventPicker, type FinvizEventPicker } from '../picker/event-picker';
import type { FinvizSettings } from '../settings';
import { finvizLane } from './lane';
import { createOverlayReader } from './overlay';

/** What the corporate events need of the chart and the page. */
export interface EventControlsContext {
  storage: StorageArea;
  settings: Settings;
  shownContract(): Contract | undefined;
  addLayer(layer: ChartLayer): void;
  showDays(): void;
  requestChart(): void;
}

/** Puts the corporate events on the chart, with the controls by which the trader chooses among them. */
export function setupEventControls(context: EventControlsContext) {
  const toggle = $<HTMLInputElement>('chart-finviz-toggle')!;
  const dialog = $<HTMLDialogElement>('chart-finviz-picker-dialog')!;
  let picker: FinvizEventPicker | undefined;
  let settings: FinvizSettings | undefined;

  // The choice and the reader need each other: this callback uses reader before its declaration
  // below, so it must not run while the choice is being created, or it would throw.
  const choice: FinvizEventChoice = createEventChoice(context.storage, () => {
    reader.forget();
    // A closed picker can be left stale, since opening it draws it again.
    if (dialog.open) picker?.draw();
    context.requestChart();
  });
  const reader = createOverlayReader(choice);

  function overlay({ contract, replay }: ChartInput) {
    const applies = Boolean(contract?.kind) || isNqHistoryContract(contract);
    // Painted before the switch is looked at, so turning the events off doesn't hide the controls.
    paintHidden($('chart-finviz-controls')!, !applies);
    paintHidden($('chart-finviz-quote-feed')!, !applies || replay);
    if (!applies && dialog.open) dialog.close();
    if (!applies || !toggle.checked) return undefined;
    // Without a stock on the chart, no single company is passed on.
    const symbol = contract?.kind === 'stock' ? contract.name : undefined;
    return reader.readFinvizOverlay(settings?.read('corporate').snapshot, symbol);
  }
  // Until start has been called there are no settings, and the lane reads "idle".
  const lane = finvizLane({ overlay, state: () => settings?.read('corporate').state ?? 'idle' });
  context.addLayer(lane);

  $('chart-finviz-daily')!.addEventListener('click', () => context.showDays());
  $('chart-finviz-open-picker')!.addEventListener('click', () => {
    // Built at the first click and kept for the later ones.
    picker ??= createEventPicker(choice);
    picker.draw();
    if (!dialog.open) dialog.showModal();
    picker.focus();
  });
  toggle.addEventListener('change', () => {
    context.settings.save({ chartFinvizEvents: toggle.checked });
    context.requestChart();
  });
  function show({ chartFinvizEvents }: StoredSettings): void {
    // A setting that was never stored counts as on. Setting checked from code fires no change
    // event, so nothing is saved back from here.
    toggle.checked = chartFinvizEvents !== false;
    context.requestChart();
  }
  context.settings.add({
    name: 'finviz events',
    keys: ['chartFinvizEvents'],
    restore: show,
    follow: show,
  });

  return {
    choice,
    lane,
    /** The companies whose analysts matter most: the shown stock, those chosen, the heaviest. */
    symbols() {
      const { kind, name } = context.shownContract() ?? {};
      const chosen = (['earnings', 'dividend', 'rating'] as const).flatMap(
        one => choice.selection(one) ?? [],
      );
      // The set keeps the first place of a repeated name, so the order is the priority: AAPL
      // shown, with AAPL and MSFT chosen, gives AAPL, MSFT, then the top ten not yet named.
      return [
        ...new Set([...(kind === 'stock' && name ? [name] : []), ...chosen, ...choice.topTenSymbols()]),
      ];
    },
    start(started: FinvizSettings) {
      settings = started;
    },
  };
}
