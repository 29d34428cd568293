/*
 * Ties the recognition's state to the buttons, selects and cards of the page. Listeners call
 * methods of the recognition and don't touch the page themselves; `paint` then reads the state and
 * brings the page in line with it. The cards, settings form and zoom are created once, and `paint`
 * passes on to them what they need. Hiding the sidebar also empties the cards and closes the zoom.
 */
import type { Lookup } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import type { ChartRecognition } from '../control/controller';
import { readSettings } from '../control/settings';
import { forecastHorizons } from '../search/query';
import { createCards } from './cards';
import { createSettingsForm } from './settings-form';
import { createZoom } from './zoom';

/** The recognition on the page. */
export interface RecognitionSidebar {
  paint(): void;
  closeZoom(): void;
}

/** Connects the recognition's controls and its sidebar of analogs. */
export function createRecognitionSidebar($: Lookup, recognition: ChartRecognition): RecognitionSidebar {
  const { state } = recognition;
  const sidebar = $('recognition-sidebar')!;
  const switches = [$('chart-open-recognition')!, $('market-commentary-recognition')!];
  const opener = $('chart-fullscreen-recognition')!;
  const controls = $('chart-forecast-controls')!;
  const horizon = $<HTMLSelectElement>('chart-forecast-horizon')!;
  const filter = $<HTMLSelectElement>('recognition-sidebar-filter')!;
  const status = $('recognition-sidebar-status')!;
  const zoom = createZoom($);
  const paintSettings = createSettingsForm($, recognition);
  // The result is read at the click, not when the cards are created. The assertion relies on cards
  // being rendered only from a current result.
  const showCards = createCards($('recognition-sidebar-grid')!, match =>
    zoom.open(match, state.current!.result),
  );

  // The options must exist before the first paint, since setting a select to a value it has no
  // option for leaves it blank.
  for (const select of [horizon, $('recognition-horizon')!])
    select.append(...forecastHorizons.map(minutes => new Option(`${minutes} min`, String(minutes))));
  for (const button of switches)
    button.addEventListener('click', () => recognition.setRecognitionEnabled(!state.enabled));
  // While the recognition is off, this button turns it on; after that it only shows or hides the
  // sidebar.
  opener.addEventListener('click', () =>
    state.enabled
      ? recognition.setSidebarVisible(!state.sidebarVisible)
      : recognition.setRecognitionEnabled(true),
  );
  $('recognition-sidebar-hide')!.addEventListener('click', () => recognition.setSidebarVisible(false));
  const calculate = () => recognition.calculate(Number(horizon.value));
  horizon.addEventListener('change', calculate);
  $('chart-forecast-refresh')!.addEventListener('click', calculate);
  filter.addEventListener('change', () => {
    // The raw string of the select goes through `readSettings`, so `choose` gets the value that
    // function hands back.
    const { sidebarFilter } = readSettings({ sidebarFilter: filter.value });
    recognition.choose({ sidebarFilter });
  });

  function paint(): void {
    const { enabled, sidebarVisible, settings, current } = state;
    const isShown = enabled && sidebarVisible;
    paintHidden(sidebar, !isShown);
    paintHidden(controls, !enabled);
    paintAttribute(opener, 'aria-expanded', String(isShown));
    for (const button of switches) {
      paintAttribute(button, 'aria-pressed', String(enabled));
      paintAttribute(
        button,
        'title',
        `${enabled ? 'Désactiver' : 'Activer'} Chart Recognition sur le graphique`,
      );
    }
    // Stands before the early return, because the forecast controls stay visible when only the
    // sidebar is hidden.
    if (horizon.value !== String(settings.horizon)) horizon.value = String(settings.horizon);
    // A hidden sidebar passes undefined, which clears the grid; showing it again renders the cards
    // anew.
    showCards(isShown ? current?.result : undefined, settings.sidebarFilter);
    if (!isShown) {
      zoom.close();
      return;
    }
    if (filter.value !== settings.sidebarFilter) filter.value = settings.sidebarFilter;
    if (state.status) paintText(status, state.status);
    paintSettings();
  }

  return { paint, closeZoom: zoom.close };
}
