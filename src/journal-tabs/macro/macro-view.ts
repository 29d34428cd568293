/*
 * Reads the calendar, the observations and the series once, computes the bias from them and writes
 * the panel, the cards and the publication table. The model and the table use different selections
 * of the same data: the model gets all observations, the table only those with a verified release
 * time. The model is returned so that the caller can tell when it was made and read it aloud.
 */
import type { MacroSettings } from '../../calendar-macro/fxmacro/series/macro-loads';
import { macroPillars, type Pillar } from '../../calendar-macro/model/horizons';
import { type MacroModel, macroEconomy } from '../../calendar-macro/model/macro-economy';
import { macroPublicationWindow } from '../../calendar-macro/model/publications';
import { replayMacroReleases } from '../../calendar-macro/model/replay-releases';
import type { Lookup } from '../../shell/lookup';
import { paintAttribute, paintDisabled, paintText } from '../../shell/paint';
import type { TabContext } from '../strip/context';
import { amount, newYork, signed, toneOf } from '../texts';
import { drawCountryCards } from './country-cards';
import { renderMacroPublications } from './publications-table';
import type { MacroSources } from './sources';

/**
 * Writes the bias part of the tab from the model alone. Each name is the end of an element id, and
 * that element must exist in the page.
 */
function drawModel($: Lookup, model: MacroModel): void {
  const { config, rows } = model;
  const write = (name: string, text: string) => paintText($(`market-macro-${name}`)!, text);
  const weights = Object.entries(config.weights).map(
    ([pillar, weight]) => `${macroPillars[pillar as Pillar]} ${weight} %`,
  );
  // Equal shares: four countries give 25 % each. Without countries the share is '0' instead of a
  // division by zero.
  const share = rows.length ? amount(100 / rows.length) : '0';
  paintAttribute($('market-macro-panel')!, 'data-direction', toneOf(model.direction));
  write('bias', `Biais macro actions · ${model.label}`);
  write('score', `Score ${signed(model.score)} / 100`);
  write(
    'status',
    `${model.sourcePolicy} ${model.status} Couverture moyenne ${amount(model.coverage * 100)} %.`,
  );
  write('time', `${config.label} · lecture ${newYork(model.now)} · fenêtre de données ${config.days} jours`);
  write(
    'weights',
    `Pondération par pays : ${weights.join(' · ')}. Pays sélectionnés : poids égaux (${share} % chacun).`,
  );
  drawCountryCards($('market-macro-country-analysis')!, rows);
}

/** Reads the sources and writes the whole tab; gives the model that it shows. */
export function drawMacro(
  $: Lookup,
  sources: MacroSources,
  { horizon, countries }: MacroSettings,
  { now, replay }: TabContext,
): MacroModel {
  const events = sources.calendar.getEvents();
  const observations = sources.fx.read();
  const series = sources.series();
  const economy = [...events, ...observations];
  const model = macroEconomy({ economy, series, countries, horizon, now, replay });
  drawModel($, model);

  const period = $<HTMLSelectElement>('market-macro-publication-direction')!;
  // In a replay the choice of direction is locked, and the window below is forced to the past
  // whatever the list still shows.
  paintDisabled(period, replay);
  // An observation date is no publication time, so such items stay out of the table, though they
  // count for the bias.
  const released = observations.filter(one => one.timingVerified && one.timeBasis === 'release');
  // A replay takes its list from the releases worked out for its own time and leaves out the
  // schedule.
  const listed = replay
    ? replayMacroReleases(economy, now)
    : [...events, ...sources.fx.readSchedule(), ...released];
  const received = macroPublicationWindow(listed, {
    now,
    countries,
    direction: !replay && period.value === 'future' ? 'future' : 'past',
    days: Number($<HTMLSelectElement>('market-macro-publication-days')!.value),
  });
  renderMacroPublications($, received);
  // Live, 120 observations and 3 series count as 123, even if few of them are listed; a replay
  // counts its listed releases.
  const count = replay ? listed.length : observations.length + series.length;
  paintText(
    $('market-macro-receipt')!,
    `${replay ? 'Replay · ' : ''}${received.rows.length} publication(s) dans la période · ${received.actual} résultat(s) · ${count} observation(s)/série(s) reçue(s) · couverture du biais ${amount(model.coverage * 100)} %`,
  );
  return model;
}
