/*
 * Makes two spoken parts of the report, each repeating its text as the summary of its visual. For
 * the POT, the forecast of the cue passes through currentPotProjection and then validPotTargets,
 * and a cue without usable figures still gets a sentence saying so. The correlations give no part
 * at all when there is nothing to say.
 */
import { visualCue } from '../../analysis/visual-cues';
import { spokenDuration } from '../../arguments/spoken-forms';
import type { VoicePart } from '../../arguments/types';
import { journalPercentNumber, spokenPrice } from '../../formats';
import type { JournalPass } from '../../pass/record';
import { currentPotProjection, validPotTargets } from '../../statistics/projection/projection';
import type { ForecastCue } from '../../statistics/types';
import { frameName, spokenFrame } from '../../units';
import { reportRow } from './subject';

/** How often prices as far away as the ends of the projection were touched; nothing without a projection. */
export function potForVoice(cue: ForecastCue | undefined, now: number): VoicePart | undefined {
  if (!cue) return undefined;
  // May be undefined although the cue has a forecast; the text then says that a recent projection
  // is awaited.
  const forecast = currentPotProjection(cue.visual.forecast, now);
  const targets = validPotTargets(forecast);
  // Opening of the two answers without figures; the branch with targets replaces it whole.
  let text = 'POT du Journal. ';
  if (forecast && targets.length) {
    const { key, horizonMs } = forecast;
    const unit = key ? ` sur ${spokenFrame(frameName(key))}` : '';
    // Probabilities run from 0 to 1, so 0.42 is spoken as 42 per cent.
    const chances = targets.map(
      ({ price, probability, total }) =>
        `${spokenPrice(price)}, touché dans ${journalPercentNumber(100 * probability)} pour cent des cas sur ${total} observations.`,
    );
    text = `POT du Journal, probabilité historique de toucher un prix${unit}, horizon ${spokenDuration(horizonMs)}. ${chances.join(' ')}`;
  } else if (forecast) text += 'Échantillon insuffisant pour chiffrer la probabilité de toucher les cibles.';
  else text += 'En attente d’une projection récente.';
  // The forecast comes after the spread on purpose: it replaces the one of the cue, even with
  // undefined, so the drawing agrees with the text.
  return {
    text,
    visual: { ...cue.visual, forecast, forecastKind: 'pot', title: 'POT du Journal', summary: [text] },
  };
}

/** What the other markets say to the bias; the companies of the index are told elsewhere. */
export function correlationForVoice(pass: JournalPass): VoicePart | undefined {
  const items = pass.bias.plan.marketConfirmation?.items ?? [];
  // Takes the first item that has rows and whose first row carries no symbol; the other rows are
  // not checked. If none fits, the empty object leaves speech undefined and the function ends
  // below.
  const { rows = [], speech } = items.find(item => item.rows?.length && !item.rows[0].symbol) ?? {};
  if (!speech) return undefined;
  const text = `Corrélations des marchés. ${speech}`;
  const title = ['Corrélations', ...rows.map(({ label }) => label)].join(' · ');
  return { text, visual: visualCue(reportRow(pass), title, { summary: [text] }) };
}
