/*
 * Turns a finished reading into the ordered steps of the audio report. Steps may carry two
 * wordings: a full text and a spokenText that says the same more briefly for the ear. Nothing is
 * computed anew here; the numbers come from the input and its blend, with fractions turned into
 * per cent. The order goes from the frame and the weights through the blocks to the publication
 * risks, the sources and the conclusion.
 */
import { countryLabel } from '../../calendar-macro/model/countries';
import { macroHorizons } from '../../calendar-macro/model/horizons';
import { counted } from '../../shell/french';
import { figure, points, qualitativeNotice, sourcesStep, spokenTime } from '../audio/sentences';
import type { AudioStep, StepReport } from '../audio/step-reader';
import type { GlobalAnalysis, GlobalBlock } from './blend';
import type { GlobalReading } from './reading';
import type { TechnicalUnitReading } from './technical';

function frameStep({ profile, scope, now, countries, replay }: GlobalReading['input']): AudioStep {
  // With no country ticked, the sentence says "aucun" and doesn't end in an empty list.
  const names = countries.map(countryLabel).join(', ') || 'aucun';
  const limit = replay
    ? ' En replay, seuls les indicateurs techniques historiques contribuent ; les données actuelles fondamentales et macro sont exclues.'
    : '';
  return {
    title: 'Cadre de l’Analyse Globale',
    text: `${profile.label}. Instrument ${scope}. Instantané du ${spokenTime(now)}. Macro : ${macroHorizons[profile.macro].label}. Pays cochés : ${names}. ${qualitativeNotice}${limit}`,
  };
}

function weightsStep({ blocks, adaptation }: GlobalAnalysis): AudioStep {
  // The three weights are told side by side so that the transfer (base to adapted) and the missing
  // data (adapted to used) can be told apart.
  const weights = blocks.map(
    ({ label, base, allocated, used }) =>
      `${label} : poids de base ${figure(base)} pour cent, poids adapté ${figure(allocated)} pour cent, poids réellement utilisé ${figure(used)} pour cent`,
  );
  return {
    title: 'Pondération de cet horizon',
    text: `${weights.join('. ')}. ${adaptation} Les données absentes ou anciennes diminuent le poids utilisé, sans redistribuer le budget manquant. Contribution égale poids utilisé multiplié par score propre, divisé par cent.`,
    spokenText: '',
  };
}

function blockStep({ key, label, used, score, contribution, quality, asOf, reason }: GlobalBlock): AudioStep {
  // Either the sentence or false, so the same value also serves as the test further down.
  const usable = used > 0 && 'Données au moins partiellement exploitables';
  const own = `Score propre ${points(score)} sur 100`;
  // Quality is a fraction and is told in per cent: 0.5 becomes 50.
  const state = `Couverture et fraîcheur du bloc ${figure(quality * 100)} pour cent. Date du bloc : ${spokenTime(asOf)}.`;
  const written = reason || 'Disponibilité non fournie.';
  // A usable macro block has its reason replaced by a short sentence when spoken. An unusable one
  // keeps the reason, since that is what explains the gap.
  const said = key === 'macro' && usable ? 'Synthèse des pays cochés, contexte macro indicatif.' : written;
  return {
    title: `${label} · contribution`,
    text: `${usable || 'Bloc sans contribution exploitable'}. ${own} ; contribution globale ${points(contribution)} points. ${state} ${written}`,
    spokenText: `${label}. ${usable || 'Données insuffisantes'}. ${own}. ${state} ${said}`,
  };
}

function unitStep({ label, weight, score, quality, bars, asOf, status }: TechnicalUnitReading): AudioStep {
  const title = `Technique · ${label}`;
  // An unusable unit carries a score of 0 that was never measured, so undefined is passed in its
  // place to keep it from being told as a balanced result.
  const evidence = `Score ${points(quality ? score : undefined)} sur 100 ; couverture et fraîcheur ${figure(quality * 100)} pour cent. ${counted(bars, 'bougie')}. Clôture : ${spokenTime(asOf)}. ${status}`;
  return {
    title,
    text: `Poids dans le bloc technique : ${figure(weight)} pour cent. ${evidence}`,
    spokenText: `${title}. ${evidence}`,
  };
}

function conclusionStep({ input, analysis }: GlobalReading): AudioStep {
  const { label, score, coverage, status, qualified, direction } = analysis;
  const conclusion = `${input.profile.label} : ${label}. Score ${points(score)} sur 100, couverture effective ${figure(coverage * 100)} pour cent.`;
  const closing = `${qualitativeNotice} Une orientation achat ou vente décrit le contexte, sans constituer à elle seule un ordre.`;
  // The pattern matches the start of the divergence sentence written by combineGlobalAnalysis and
  // swallows the rest of the text. If that wording changes there, the spoken version silently
  // falls back to the written one.
  const sides = analysis.analysis.replace(
    / Les blocs divergent.*/,
    ' Les blocs divergent ; leurs signaux sont opposés.',
  );
  // Qualified without a direction means balanced or under the threshold, which gets a shorter
  // spoken form. Otherwise the status is said as it stands, with the cause of an incomplete blend.
  const said = qualified && !direction ? 'Signaux équilibrés ou score sous le seuil de 10 points.' : status;
  return {
    title: 'Conclusion globale',
    text: `${conclusion} ${analysis.analysis} ${status} ${closing}`,
    spokenText: `Conclusion globale. ${conclusion} ${sides} ${said} ${closing}`,
  };
}

/** The global analysis as it is read aloud. */
export function globalAudioReport(reading: GlobalReading, loadStatus: string): StepReport {
  const { input, analysis } = reading;
  // Technical is the first block, and it is split off so that its units can be read right after
  // it.
  const [technical, ...others] = analysis.blocks.map(blockStep);
  // One sentence for each publication to come; they are joined into a single step below.
  const risks = analysis.upcoming.map(
    ({ title, time }) =>
      `${title}, ${spokenTime(time)}. Annonce majeure dans les trente prochaines minutes : résultat encore inconnu et aucune direction anticipée dans le score.`,
  );
  // The unit steps are left out when there is no technical reading, and the risk step when nothing
  // is due, so no empty step is read.
  return {
    steps: [
      frameStep(input),
      weightsStep(analysis),
      technical,
      ...(input.technical?.units.map(unitStep) ?? []),
      ...others,
      ...(risks.length ? [{ title: 'Risque de publication', text: risks.join(' ') }] : []),
      ...sourcesStep(loadStatus),
      conclusionStep(reading),
    ],
  };
}
