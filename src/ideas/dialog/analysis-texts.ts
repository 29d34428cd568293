/*
 * Words the analysis of a trade idea in French, from findings already worked out and without
 * touching the page. The line functions hand joinParts a list in which a part that doesn't apply
 * is false, undefined or empty, so the order of the list is the order of reading. outcomeRows and
 * journalGroups return data for the view to lay out instead. Signals and ideas share the same sign
 * for a direction, and textsOf compares the two to tell support from risk.
 */
import { entryShare as percent } from '../../journal/formats';
import { meetsRewardRisk } from '../../journal/sizing/reward-risk';
import { minimumPotCases } from '../../journal/statistics/comparable-windows';
import { formatElapsed } from '../../journal/statistics/elapsed';
import type { OutcomeSample } from '../../journal/statistics/types';
import { minuteClock, number, whole } from '../../shell/formats';
import { counted, plural } from '../../shell/french';
import { frameLabel } from '../model/analysis-frames';
import { joinParts } from '../model/formats';
import type { TradeIdeaSizing } from '../model/types';
import type { Findings } from './findings';
import { isSufficient } from './unit-samples';

/** What the NQ archive says of itself and of a sample, in French. */
export interface ArchiveTexts {
  historicalPotStatus(): string;
  historicalCriteria(sample: OutcomeSample): string;
}

/**
 * Looked up by String(direction), so a missing direction becomes 'undefined', finds nothing and
 * reads as insufficient data, unlike 0, which is neutral.
 */
const arrows: Readonly<Record<string, string>> = { 1: '↑', '-1': '↓', 0: 'neutre' };

/**
 * A signal without a direction counts as neutral, and one without a text is dropped. Called with
 * the idea's side it gives the supports, with the opposite side the risks, with 0 the context.
 */
const textsOf = ({ signals }: Findings, side: number) =>
  signals.flatMap(({ direction, text }) => (text && (direction ?? 0) === side ? [text] : []));

/** The reward for the risk, and the share of wins that pays for it. */
export function distancesLine({ idea, snapshot: { minimumRewardRisk: minimum } }: Findings): string {
  // Absolute distances serve both sides alike. With entry 100, stop 90 and target 120, the risk is
  // 10 and the reward 20, so the ratio is 2 and the break-even share 10 / 30, about 33 %.
  const risk = Math.abs(idea.entry - idea.stop);
  const reward = Math.abs(idea.target - idea.entry);
  const verdict = meetsRewardRisk(idea, minimum) ? 'respecté' : 'à ajuster';
  return `Rendement/risque ${number(reward / risk)} · minimum choisi ${number(minimum)} · ${verdict} · Seuil d’équilibre ${percent(risk / (risk + reward))} avant frais`;
}

/** The aimed duration beside the usual one. */
export function durationLine({ idea, sample, medianText, unit }: Findings): string {
  const count = sample?.duration.count;
  return joinParts(' | ', [
    `Durée visée · ${formatElapsed(idea.durationMs)}`,
    medianText
      ? `Durée médiane après l’entrée · ${medianText} · ${count} sorties confirmées`
      : sample && `Durée médiane indisponible · ${count}/${minimumPotCases} sorties confirmées`,
    unit.retained && 'Dernier calcul terminé · actualisation en cours',
  ]);
}

/** The reasons of the verdict. */
export function explanationLine({ plan, verdict, pending, technical, profile, unit }: Findings): string {
  // This sample is that of the unit's archive, not the one in the findings. Both it and the
  // reference must be there for the sentence on the closing price.
  const { sample, reference } = unit.archive;
  return joinParts(' ', [
    plan?.regimeMessage,
    verdict.text,
    pending && technical && `Contexte technique provisoire : ${technical.title}. ${technical.text}`,
    sample &&
      reference &&
      `Référence statistique : dernière clôture ${profile.statisticalMinutes} min à ${number(reference.price)}; mise à jour à la bougie suivante.`,
  ]);
}

/** How the past cases ended, as pairs of a name and a frequency. */
export function outcomeRows({ sample, medianText }: Findings): [string, string][] {
  if (!sample) return [];
  const { count, entered, total, confidence, duration } = sample;
  // The base is the entries touched, except in the first row, where it is the total of cases: 40
  // touched of 80 gives 0.5 before formatting. Below minimumPotCases the share becomes a dash, but
  // the counts stay in brackets.
  const share = (value: number, of = entered) =>
    `${of >= minimumPotCases ? percent(value / of) : '—'} (${value}/${of})`;
  const rows: [string, string][] = [
    ['Entrée touchée', share(entered, total)],
    ['TP avant SL · si entrée touchée', share(count.target)],
    ['SL avant TP · si entrée touchée', share(count.stop)],
    ['Ordre des touches indéterminé', share(count.ambiguous)],
    ['Position encore ouverte à l’échéance', share(count.open)],
  ];
  if (confidence && entered >= minimumPotCases)
    rows.push(['TP avant SL · intervalle à 95 %', `${percent(confidence.low)}–${percent(confidence.high)}`]);
  if (medianText) {
    // The four durations are shown only together; if one is missing, the row falls back to the
    // median alone under the same heading.
    const spans = [duration.min, duration.max, duration.mean, duration.median].filter(ms => ms !== undefined);
    const text = spans.length === 4 ? spans.map(formatElapsed).join(' / ') : medianText;
    rows.push(['Sortie confirmée · min / max / moyenne / médiane', text]);
  }
  return rows;
}

/** Where the statistics come from. */
export function sourceLine({ unit, sample, pending }: Findings, texts: ArchiveTexts): string {
  // A full archive and the local history exclude each other here. A full-archive sample is
  // labelled as 1m whatever the study key and followed by its criteria; another sample is marked
  // provisional and gets the fallback source, if there is one.
  const { studyKey, archive, fallbackLabel, retained } = unit;
  if (!studyKey) return '';
  return joinParts(' · ', [
    texts.historicalPotStatus(),
    `Résolution des statistiques · ${frameLabel(sample?.fullArchive ? '1m' : studyKey)}`,
    sample?.fullArchive ? texts.historicalCriteria(sample) : fallbackLabel && `Source · ${fallbackLabel}`,
    sample && !sample.fullArchive && 'Résultats provisoires de l’historique local chargé',
    archive.unsupported || archive.error,
    Boolean(sample?.excluded) &&
      `${counted(sample?.excluded ?? 0, 'fenêtre écartée')} pour données manquantes`,
    pending && 'Calcul en cours en arrière-plan',
    retained && 'Dernier résultat terminé conservé',
    retained?.time !== undefined && `référence ${minuteClock(retained.time)} NY`,
    retained && 'actualisation en cours',
    sample &&
      `${whole(sample.total)} cas historiques distincts · ${counted(sample.entered, 'entrée touchée')} · minimum ${minimumPotCases} cas par estimation`,
    !pending && !isSufficient(sample) && 'Historique de secours disponible sous le formulaire',
  ]);
}

/** The direction and the weight of each unit of the bias. */
export function consensusLine({ plan }: Findings): string {
  // A unit whose effective weight is 0 or missing shows its direction without a share.
  return (plan?.consensus?.units ?? [])
    .map(({ key, direction, effective }) =>
      joinParts(' ', [
        frameLabel(key),
        arrows[String(direction)] ?? 'données insuffisantes',
        Boolean(effective) && percent(effective),
      ]),
    )
    .join(' · ');
}

/** The main things that speak for and against the idea. */
export function evidenceLine(found: Findings, { assessment, quantity, row }: TradeIdeaSizing): string {
  const { idea, snapshot, plan, openingSignals, candleSignal, obstacle, protective } = found;
  if (!snapshot.live) return '';
  // Only the first text for and the first text against are kept, and either may be undefined. The
  // opening and candle signals below are filtered against both, so that a sentence isn't told
  // twice.
  const [[support], [risk]] = [textsOf(found, idea.side), textsOf(found, -idea.side)];
  const { frequency } = assessment.continuation;
  const s = plural(quantity);
  return joinParts(' · ', [
    `Qualité ${assessment.grade} · heuristique, pas une probabilité · ${quantity} contrat${s}${row?.conditional ? ` conditionnel${s}` : ''} · suivi ${frequency === undefined ? 'non calibré' : percent(frequency)}`,
    plan?.label && `Journal · ${plan.label}`,
    plan?.foundation && `200 High, Close et Low · ${plan.foundation.unit} · ${plan.foundation.context}`,
    plan?.recent?.argument?.text,
    ...[...openingSignals, candleSignal]
      .map(signal => signal?.text)
      .filter(text => text !== support && text !== risk),
    plan?.sessionOddsText,
    ...(plan?.marketConfirmation?.items ?? []).map(({ text }) => text),
    support && `Appui · ${support}`,
    risk && `Risque · ${risk}`,
    obstacle && `${obstacle.label} à ${number(obstacle.price)} avant le TP`,
    protective && `${protective.label} à ${number(protective.price)} entre l’entrée et le SL`,
  ]);
}

/** All that the journal says, by what it means for the idea; a group without a text is left out. */
export function journalGroups(found: Findings): { title: string; texts: string[] }[] {
  // The Set removes repeated texts within a group, not between groups, and keeps the place of the
  // first one.
  const { side } = found.idea;
  return Object.entries({
    Appuis: textsOf(found, side),
    Risques: textsOf(found, -side),
    Contexte: textsOf(found, 0),
    'Niveaux techniques': found.ranked.map(({ label, price }) => `${label} · ${number(price)}`),
  })
    .map(([title, texts]) => ({ title, texts: [...new Set(texts)] }))
    .filter(({ texts }) => texts.length);
}
