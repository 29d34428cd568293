/*
 * Runs the Global tab: it chooses the horizon, loads the calendar, draws the blend and offers it
 * as audio. Drawing goes through one function, which reads the analyses afresh and which the audio
 * uses too. A change of horizon or subject, the refresh button and opening the tab all lead to
 * startAgain, which cancels the running load, redraws and loads again. The strip's updates in
 * between redraw at a limited pace. The shared state is small: whether the tab is open, the last
 * subject, the last selection and the time of the last drawing.
 */
import { macroHorizons } from '../../calendar-macro/model/horizons';
import { monthName } from '../../shell/formats';
import type { Lookup } from '../../shell/lookup';
import { paintDisabled, paintText } from '../../shell/paint';
import type { Settings } from '../../shell/settings';
import { setupJournalAnalysisAudio } from '../audio/analysis-audio';
import type { Voices } from '../audio/voices';
import { createCalendarLoad, type LoadTexts } from '../macro/calendar-load';
import { isSameSubject, type TabContext } from '../strip/context';
import type { JournalTab } from '../strip/strip';
import { globalAudioReport } from './global-report';
import { drawGlobal } from './global-view';
import { connectHorizonTabs } from './horizon-tabs';
import { type GlobalReaders, type GlobalReading, readGlobal } from './reading';

/** What the Global tab needs. */
export interface GlobalTabNeeds extends GlobalReaders {
  settings: Settings;
  voices: Voices;
  context(): TabContext;
}

const texts: LoadTexts = {
  loading: 'Chargement des publications pour la synthèse globale…',
  month: month => `Historique de la synthèse · ${monthName(month)}…`,
  partial: ({ length }) => `Historique macro partiel : ${length} mois indisponible(s).`,
  loaded: 'Données chargées · scores explicatifs, sans probabilité calibrée.',
  failed: reason => `Chargement partiel : ${reason}.`,
};

/** The tab "Analyse Globale": technique, fundamentals and macro together, on one of nine horizons. */
export async function setupJournalGlobal(
  $: Lookup,
  needs: GlobalTabNeeds,
): Promise<JournalTab & { redraw(): void }> {
  const { sources, settings, voices, context } = needs;
  // startAgain uses constants that are declared further down. That holds because
  // connectHorizonTabs calls it when a tab is chosen and not while it sets the tabs up.
  const profile = await connectHorizonTabs($, settings, startAgain);
  const refresh = $<HTMLButtonElement>('market-global-refresh')!;
  let isActive = false;
  // The context of the last update, against which the next one is compared.
  let subject = context();
  let selection = '';
  let drawnAt = 0;

  function draw(): GlobalReading {
    const reading = readGlobal(needs, profile(), context());
    const { countries, scope, replay } = reading.input;
    const before = selection;
    // What a spoken report depends on besides time. The passing of time alone is left out, so a
    // redraw on the same selection doesn't cut the audio off.
    selection = [profile().key, countries, scope, replay].join();
    if (selection !== before)
      stopAudio('Horizon, pays ou instrument modifié · relance Audio pour ce nouvel instantané.');
    drawGlobal($, reading);
    // A market that is still loading is looked at again soon.
    drawnAt = Date.now() - (reading.analysis.blocks[0].quality ? 0 : 12_000);
    return reading;
  }
  // A closed tab isn't drawn; opening it draws it through startAgain.
  const redraw = () => void (isActive && draw());

  const calendar = createCalendarLoad({
    calendar: sources.calendar,
    texts,
    told(status, busy) {
      paintText($('market-global-loading')!, status);
      paintDisabled(refresh, busy);
    },
    arrived: redraw,
  });
  const stopAudio = setupJournalAnalysisAudio($, {
    buttonId: 'market-global-audio',
    statusId: 'market-global-audio-status',
    label: 'Analyse Globale',
    voices,
    // Draws before reporting, so that what is heard and what is on the screen come from the same
    // reading.
    read: () => globalAudioReport(draw(), calendar.status),
  });

  // The old load is stopped before anything else. In a closed tab or a replay it ends there,
  // without a new load, which is also how leaving the tab cancels a running one.
  function startAgain(force = false): void {
    calendar.stop();
    redraw();
    if (isActive && !context().replay)
      void calendar.load(context(), macroHorizons[profile().macro].days, force);
  }
  // Wrapped so that force is true here; a change of horizon calls startAgain without it.
  refresh.addEventListener('click', () => startAgain(true));

  return {
    redraw,
    setActive(active) {
      // Set before startAgain, which reads it to decide whether to draw and load.
      isActive = active;
      if (!active) stopAudio('Lecture globale arrêtée en quittant cet onglet.');
      startAgain();
    },
    update(current) {
      // Both comparisons need the previous subject, so they come before it is replaced.
      const isOther = !isSameSubject(subject, current);
      // A replay that is wound back must not keep what was read of its future.
      const isRewound = current.replay && current.now < subject.now;
      subject = current;
      if (isOther) startAgain();
      else if (isRewound || Date.now() - drawnAt >= 15_000) redraw();
      // Asked at every update of an open live tab, whether or not it was redrawn.
      if (isActive && !current.replay) void calendar.refresh();
    },
  };
}
