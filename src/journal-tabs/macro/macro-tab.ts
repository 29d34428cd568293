/*
 * Runs the macro tab: it joins the trader's choice, the loads, the drawing and the audio reading.
 * Loads and choice changes end in a redraw, which does nothing while the tab is inactive. The
 * strip drives it through setActive and update; a different subject or selection stops the reading
 * and the loads that belonged to the old one before new ones begin.
 */
import type { MacroLoads } from '../../calendar-macro/fxmacro/series/macro-loads';
import { macroHorizons } from '../../calendar-macro/model/horizons';
import type { MacroModel } from '../../calendar-macro/model/macro-economy';
import { minute } from '../../market-time/time/clock';
import { monthName } from '../../shell/formats';
import type { Lookup } from '../../shell/lookup';
import { paintDisabled, paintText } from '../../shell/paint';
import { setupJournalAnalysisAudio } from '../audio/analysis-audio';
import type { Voices } from '../audio/voices';
import { isSameSubject, type TabContext } from '../strip/context';
import type { JournalTab } from '../strip/strip';
import { createCalendarLoad, type LoadTexts } from './calendar-load';
import type { MacroChoice } from './choice';
import { connectChoiceControls } from './choice-controls';
import { macroAudioReport } from './macro-report';
import { drawMacro } from './macro-view';
import { connectSeriesButton } from './series-buttons';
import type { MacroSources } from './sources';

/** What the Macro tab needs. */
export interface MacroTabNeeds {
  sources: MacroSources;
  fxLoads: MacroLoads;
  choice: MacroChoice;
  voices: Voices;
  context(): TabContext;
}

const texts: LoadTexts = {
  loading: 'Chargement des publications et de l’historique…',
  month: month => `Historique macro · ${monthName(month)}…`,
  partial: failures =>
    `Historique partiel : ${failures.length} mois indisponible(s). ${failures.map(({ month, message }) => `${monthName(month)}: ${message}`).join(' ; ')}`,
  loaded: 'Publications chargées · les mois sans chiffres ne contribuent pas au biais.',
  failed: reason => `Chargement incomplet : ${reason}. Les données disponibles restent affichées.`,
};

const otherSelection = 'Sélection macro modifiée · relance Audio pour ce nouvel instantané.';

/** The tab "Macro éco": the bias that the chosen economies give to equities. */
export function setupJournalMacro($: Lookup, needs: MacroTabNeeds): JournalTab & { redraw(): void } {
  const { sources, fxLoads, choice, voices, context } = needs;
  const refresh = $<HTMLButtonElement>('market-macro-refresh')!;
  let isActive = false;
  let subject = context();
  let drawn: MacroModel | undefined;

  // Keeps the model that was drawn, whose time later decides when the next drawing is due.
  const draw = () => (drawn = drawMacro($, sources, choice.read(), context()));
  const redraw = () => void (isActive && draw());
  const calendar = createCalendarLoad({
    calendar: sources.calendar,
    texts,
    // Not awaited, so the calendar does not wait for these series.
    beside: force => void fxLoads.load({ force }),
    told(status, busy) {
      paintText($('market-macro-loading')!, status);
      paintDisabled(refresh, busy);
    },
    arrived: redraw,
  });
  // The number of days follows the horizon chosen at the time of the call. An inactive tab loads
  // nothing.
  const load = (force = false) =>
    void (isActive && calendar.load(context(), macroHorizons[choice.read().horizon].days, force));
  const seriesNeeds = { isShort: () => choice.read().horizon === 'short', arrived: redraw };
  const buttons = [
    connectSeriesButton($, 'alpha', sources.alpha, seriesNeeds),
    connectSeriesButton($, 'public', sources.fred, seriesNeeds),
  ];
  const stopAudio = setupJournalAnalysisAudio($, {
    buttonId: 'market-macro-audio',
    statusId: 'market-macro-audio-status',
    label: 'Macro éco',
    voices,
    // Draws first, so the report and the panel show the same model.
    read: () => macroAudioReport(draw(), context().scope, calendar.status),
  });

  function stopLoads(): void {
    calendar.stop();
    for (const button of buttons) button.stop();
  }

  connectChoiceControls($, choice);
  // The choice is already the new one here. A new horizon changes the window of days and needs a
  // full load, which also starts the series outside a replay; other changes only restart the
  // series.
  choice.onChange(before => {
    const { horizon, countries } = choice.read();
    // The catalogue box alone does not stop the reading, as it changes neither horizon nor
    // countries.
    if (horizon !== before.horizon || countries.join() !== before.countries.join()) stopAudio(otherSelection);
    fxLoads.stop();
    redraw();
    if (horizon !== before.horizon) load();
    else if (isActive) void fxLoads.load();
  });
  refresh.addEventListener('click', () => load(true));
  for (const name of ['direction', 'days'])
    $(`market-macro-publication-${name}`)!.addEventListener('change', redraw);

  return {
    redraw,
    setActive(active) {
      // Must be set first, since redraw and load both test it: on leaving, they do nothing and
      // only the stops below take effect.
      isActive = active;
      redraw();
      load();
      if (active) return;
      stopAudio('Lecture macro arrêtée en quittant cet onglet.');
      stopLoads();
      fxLoads.leave();
    },
    update(current) {
      const { now, replay } = current;
      const isOther = !isSameSubject(subject, current);
      // Replaced only after the comparison, or another subject would never be noticed.
      subject = current;
      for (const button of buttons) button.setReplay(replay);
      if (isOther) {
        stopAudio(otherSelection);
        stopLoads();
        fxLoads.stop();
        load();
      }
      // Before the first drawing this is 0, so a drawing is due at once.
      const last = drawn?.now ?? 0;
      // Live, 15 seconds must have passed. In a replay the minute must change: from 10:05:50 to
      // 10:06:05 is due, from 10:05:10 to 10:05:50 is not.
      const isDue = replay ? Math.floor(now / minute) > Math.floor(last / minute) : now - last >= 15_000;
      // A replay that is wound back, by seconds only, must not keep a result of its future.
      if (isOther || isDue || now < last) redraw();
      // Called on each update, as refresh itself limits how often it asks.
      if (isActive && !replay) void calendar.refresh();
    },
  };
}
