/*
 * Turns a macro model into the ordered steps of an audio report: frame, weights, each country with
 * its pillars, sources and conclusion. Most steps carry one text, while pillars and the conclusion
 * also have a shorter wording for speech. Everything is derived from the model passed in, so the
 * report describes one instant even if the data moves on while it is read.
 */
import { macroPillars, type Pillar } from '../../calendar-macro/model/horizons';
import type { MacroModel } from '../../calendar-macro/model/macro-economy';
import type { MacroCountryRow, MacroEvidence, MacroPillarScore } from '../../calendar-macro/model/types';
import { figure, points, qualitativeNotice, sourcesStep, spokenTime } from '../audio/sentences';
import type { AudioStep, StepReport } from '../audio/step-reader';

/**
 * A time basis makes the sentence name the observation period and say that the time is not that of
 * publication, so a listener does not take it for a release.
 */
function fact(item: MacroEvidence): string {
  const timing = item.timeBasis
    ? `Période d'observation ${item.observationPeriod ?? 'non fournie'}, et non heure de publication`
    : 'Publication';
  return `${item.title}. Résultat ${item.actual}, référence ${item.baseline}. ${item.basis}. ${timing} : ${spokenTime(item.time)}. Source : ${item.source}.`;
}

/**
 * Importance and freshness are fractions, so 0.75 is read as 75 per cent.
 */
const weighedFact = (item: MacroEvidence) =>
  `${fact(item)} Importance ${figure(item.importance * 100)} pour cent ; facteur de fraîcheur ${figure(item.decay * 100)} pour cent.`;

/**
 * Builds two wordings from the same items: the text has the weight, the contribution and the
 * factors of each fact, and the spoken one leaves these out. An empty pillar returns early with a
 * sentence that says data is missing.
 */
function pillarStep(country: string, { label, weight, score, items }: MacroPillarScore): AudioStep {
  const title = `${country} · ${label}`;
  const lead = `Poids du pilier dans ce pays : ${figure(weight)} pour cent. Contribution : ${points(score)} points.`;
  const none = 'Aucun relevé exploitable : données manquantes, sans chiffre inventé';
  if (!items.length)
    return { title, text: `${lead} ${none} ni transfert de poids.`, spokenText: `${title}. ${none}.` };
  const count = `${items.length} ${items.length > 1 ? 'relevés exploitables' : 'relevé exploitable'}.`;
  // toSorted copies, so the order of the items in the model stays as it was.
  const newest = items.toSorted((a, b) => b.time - a.time).slice(0, 3);
  // With five items, the three newest are told and this sentence is added; with three or fewer it
  // is empty. The ending differs because only the text goes on to say that the score keeps all
  // items.
  const more = (end: string) =>
    items.length > 3 ? ` Les trois relevés les plus récents sont détaillés${end}` : '';
  return {
    title,
    text: `${lead} ${count} ${newest.map(weighedFact).join(' ')}${more(' ; le score conserve tous les relevés exploitables.')}`,
    spokenText: `${title}. ${count} ${newest.map(fact).join(' ')}${more('.')}`,
  };
}

/**
 * The situation comes first, then one step per pillar, and a step for coming publications only if
 * there are any.
 */
function countrySteps(row: MacroCountryRow): AudioStep[] {
  const { name, label, score, coverage, status, analysis } = row;
  const coming = row.upcoming.map(
    ({ title, time }) => `${title}, ${spokenTime(time)}. Résultat futur inconnu, sans direction attribuée.`,
  );
  return [
    {
      title: `${name} · situation disponible`,
      text: `${label}. Score ${points(score)} sur 100, couverture ${figure(coverage * 100)} pour cent. ${status} ${analysis}`,
    },
    ...row.pillars.map(pillar => pillarStep(name, pillar)),
    ...(coming.length ? [{ title: `${name} · publications à surveiller`, text: coming.join(' ') }] : []),
  ];
}

function weightsStep({ config, rows: { length } }: MacroModel): AudioStep {
  const pillars = Object.entries(config.weights).map(
    ([pillar, weight]) => `${macroPillars[pillar as Pillar]} : ${weight} pour cent`,
  );
  // Four countries give 100 / 4 = 25 per cent each, with or without data. Zero has its own
  // sentence, which also avoids a division by zero.
  const countries =
    length === 1
      ? "Le pays coché a un poids de 100 pour cent, même sans données. Ce n'est pas un poids de PIB ou d'exposition du Nasdaq."
      : length
        ? `Les ${length} pays cochés ont chacun un poids égal de ${figure(100 / length)} pour cent, y compris ceux sans données. Ce ne sont pas des poids de PIB ou d'exposition du Nasdaq.`
        : 'Aucun pays sélectionné : aucune pondération nationale exploitable.';
  return {
    title: 'Pondération réellement appliquée',
    text: `${pillars.join('. ')}. ${countries} Les piliers manquants gardent leur budget, sans redistribution. Dans chaque pilier, l'importance et la fraîcheur des relevés pondèrent les signaux.`,
    spokenText: '',
  };
}

/** The macro analysis as it is read aloud. */
export function macroAudioReport(model: MacroModel, scope: string, loadStatus: string): StepReport {
  const { config, rows, status } = model;
  const names = rows.map(({ name }) => name).join(', ') || 'aucun';
  const replay = model.replay ? ' Les données macro actuelles sont exclues du replay.' : '';
  const conclusion = `${model.label} sur ${config.label}. Score ${points(model.score)} sur 100 ; couverture ${figure(model.coverage * 100)} pour cent.`;
  const closing = `${qualitativeNotice} Une annonce ou une réaction de marché contraire peut modifier ce contexte.`;
  // A qualified model gets a fixed short sentence in speech; otherwise its own status is spoken,
  // so the reason is heard. The written text has the status in both cases.
  const spokenStatus = model.qualified
    ? 'Synthèse des pays cochés ; ce score ne prédit pas le rendement du Nasdaq-100.'
    : status;
  return {
    steps: [
      {
        title: 'Cadre de l’analyse macro',
        text: `${config.label}. Instantané du ${spokenTime(model.now)}. Instrument ${scope}. Pays cochés : ${names}. Fenêtre de données : ${config.days} jours. ${qualitativeNotice}${replay}`,
      },
      weightsStep(model),
      ...rows.flatMap(countrySteps),
      ...sourcesStep(loadStatus),
      {
        title: 'Conclusion macro',
        text: `${conclusion} ${status} ${closing}`,
        spokenText: `Conclusion macro. ${conclusion} ${spokenStatus} ${closing}`,
      },
    ],
  };
}
