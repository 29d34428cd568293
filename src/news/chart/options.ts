/*
 * Ties the controls of the news dialog to one stored choice. A change in the dialog gathers all
 * the boxes into a new choice, and `show` writes a choice back to the boxes and redraws the chart.
 * Readers get the current value through `read`.
 */
import type { Lookup } from '../../shell/lookup';
import { paintHidden, paintText } from '../../shell/paint';
import type { Settings } from '../../shell/settings';
import { createSharedChoice } from '../../shell/shared-choice';
import { type ChartNewsSettings, chartNewsLevels, chartNewsSettings, showsNews } from './settings';

/** The trader's choice of the news on the chart. */
export interface ChartNewsOptions {
  read(): ChartNewsSettings;
  /** Shows in the dialog what the archive of a replay says. */
  replayStatus(message: string): void;
}

/** Connects the dialog of the chart's news. */
export function setupChartNewsOptions(
  get: Lookup,
  settings: Pick<Settings, 'add' | 'save'>,
  redraw: () => void,
): ChartNewsOptions {
  const box = (name: string) => get<HTMLInputElement>(`chart-news-${name}`)!;
  const dialog = get<HTMLDialogElement>('chart-news-options')!;
  const status = get('chart-news-replay-status')!;
  const [toggle, enabled, markers, banner] = ['toggle', 'enabled', 'markers-toggle', 'banner-toggle'].map(
    box,
  );
  // Keeps the order of `chartNewsLevels`, so the ticked levels are saved from the lowest up.
  const levels = chartNewsLevels.map(level => ({ level, input: box(`level-${level}`) }));
  const choice = createSharedChoice(settings, {
    name: 'chart news',
    key: 'chartNewsSettings',
    parse: chartNewsSettings,
    changed: show,
  });

  // The toggle is derived, not stored: it is checked when `showsNews` finds something to show.
  function show(chosen: ChartNewsSettings): void {
    toggle.checked = showsNews(chosen);
    enabled.checked = chosen.enabled;
    markers.checked = chosen.markers;
    banner.checked = chosen.banner;
    for (const { level, input } of levels) input.checked = chosen.levels.includes(level);
    redraw();
  }

  toggle.addEventListener('click', event => {
    // Stops the click from flipping the checkbox, whose state must come from `show`; the click
    // just opens the dialog.
    event.preventDefault();
    if (!dialog.open) dialog.showModal();
  });
  // Change events bubble, so one listener serves the boxes inside the dialog.
  dialog.addEventListener('change', () => {
    const ticked = levels.filter(({ input }) => input.checked).map(({ level }) => level);
    choice.change({
      enabled: enabled.checked,
      markers: markers.checked,
      banner: banner.checked,
      levels: ticked,
    });
  });
  // Fills the boxes from the stored choice at the start, which also causes a first redraw.
  show(choice.value);

  return {
    read: () => choice.value,
    replayStatus(message) {
      // An empty message hides the status line.
      paintHidden(status, !message);
      paintText(status, message);
    },
  };
}
