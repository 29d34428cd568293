/*
 * Puts the computed context score into French sentences, as an ordered list of steps with a
 * written and, for most, a shorter spoken form. Scope and weights come first, then one step per
 * block, then a summary. The ratios get a step of their own that splits their score by measure,
 * while the other blocks share one builder that quotes their strongest evidence. Apart from that
 * split, the figures are taken from the model as they are.
 */
import { dated, percent, plain, signed } from './figures';
import { structuralMeasures } from './measures';
import type { FlipBlock, FlipComponent, FundamentalFlipModel } from './types';

/** One step of the review. */
export interface ReviewStep {
  title: string;
  text: string;
  /** Said in place of title and text; an empty one is passed over. */
  spokenText?: string;
  /** The block or the company that it explains. */
  component?: FlipBlock;
  /**
   * Set on the steps for single companies.
   */
  symbol?: string;
  direction?: number;
}

function scopeStep({ asOf, status, coverage, replay, maxAgeDays }: FundamentalFlipModel): ReviewStep {
  // A replay is bound by its cursor, so the age limit is quoted only for live use.
  const limit = replay
    ? 'Le calcul utilise les rapports publiés et les relevés recueillis avant le curseur.'
    : `Les relevés doivent dater de moins de ${maxAgeDays} jours.`;
  return {
    title: 'Périmètre et qualité des données',
    text: `Nasdaq-100, relevé du ${dated(asOf)} heure de New York. ${status} Couverture du contexte ${percent(coverage)}. ${limit}`,
  };
}

function weightsStep({ components }: FundamentalFlipModel): ReviewStep {
  const weights = components.map(({ label, weight }) => `${label} : ${plain(weight)} pour cent`).join(' ; ');
  // The empty spoken text keeps this list of figures out of the speech; leaving it undefined would
  // have title and text read aloud.
  return {
    title: 'Pondération des blocs',
    text: `${weights}. Les poids sont normalisés. Pour chaque société, contribution égale exposition normalisée dans l’indice multipliée par le poids du bloc et son signal borné entre moins un et plus un. Les données manquantes conservent leur allocation et réduisent la couverture. Ces poids ne sont pas des probabilités.`,
    spokenText: '',
  };
}

function ratiosStep({ companies }: FundamentalFlipModel, { weight, score }: FlipComponent): ReviewStep {
  // Splits the block's score by measure, so the parts add up to it again. An exposure of 0.1, a
  // block weight of 35, a share of 0.3 and a signal of 1 give 1.05 points. Reasons are found by
  // label, so labels must stay unique; a company without the measure adds 0.
  const parts = structuralMeasures.map(({ label, weight: share }) => {
    let points = 0;
    for (const { exposure, evidence } of companies)
      points +=
        exposure *
        weight *
        share *
        (evidence.fundamentals.reasons.find(one => one.label === label)?.signal ?? 0);
    return `${label}, poids interne ${percent(share)}, contribution ${signed(points)} points`;
  });
  const medians = 'P/E et PEG sont comparés à une médiane d’au moins cinq titres du même secteur.';
  return {
    title: 'Ratios, croissance et valorisation',
    component: 'fundamentals',
    text: `Poids du bloc ${plain(weight)} %. Contribution ${signed(score)} points. ${parts.join(' ; ')}. Croissance bénéfices bornée à plus ou moins 25 %, chiffre d’affaires à 20 %, marge à 25 %. Le signe du BPA est utilisé, pas son montant comparé aux autres sociétés. ${medians}`,
    spokenText: `Ratios, croissance et valorisation. Indicateurs étudiés : ${structuralMeasures.map(({ label }) => label).join(', ')}. Le signe du BPA est utilisé. ${medians}`,
  };
}

function examplesOf({ companies, reports }: FundamentalFlipModel, block: FlipBlock): string[] {
  // Reports belong to no company and have no exposure to rank by, so the first three are taken in
  // the order given.
  if (block === 'reports')
    return reports.slice(0, 3).map(({ title, source }) => `${title}, ${source || 'source non précisée'}`);
  // Ranks by exposure times signal, regardless of sign: 0.1 × 0.3 comes before 0.02 × 1. One
  // company may fill several of the three places.
  return companies
    .flatMap(({ symbol, exposure, evidence }) =>
      evidence[block].reasons.map(reason => ({ symbol, reason, size: Math.abs(exposure * reason.signal) })),
    )
    .sort((a, b) => b.size - a.size)
    .slice(0, 3)
    .map(({ symbol, reason: { label, source, time, publicationDate, timeBasis } }) => {
      // A bare publication date is marked as having no hour, rather than showing a time that the
      // source did not give.
      const when = publicationDate ? `${publicationDate} (heure non fournie)` : `${dated(time)} NY`;
      return `${symbol} : ${label}. Source ${source || 'non fournie'}, ${when}${timeBasis ? `. ${timeBasis}` : ''}`;
    });
}

function eventStep(
  model: FundamentalFlipModel,
  { key, label, weight, score, coverage }: FlipComponent,
): ReviewStep {
  // Conditions that fail leave false in the list, and the filter removes it before joining. A
  // block with weight 0 still shows its evidence but says that it does not count.
  const evidence = [
    `Couverture ${percent(coverage)}.`,
    weight === 0 && 'Bloc désactivé dans le score.',
    examplesOf(model, key).join(' ; ') || 'Aucun argument disponible.',
    key === 'analysts' && 'La dernière opinion par firme est retenue.',
  ]
    .filter(Boolean)
    .join(' ');
  // The half-life applies to the company events only, so the market reports get another sentence.
  const fading =
    key === 'reports'
      ? 'Les rapports ont leur propre budget de pondération.'
      : `Les événements perdent la moitié de leur poids en ${plain(model.eventHalfLifeDays)} jour(s), selon l’horizon ; cette pondération reste qualitative.`;
  return {
    title: label,
    component: key,
    text: `Poids ${plain(weight)} %. Contribution ${signed(score)} points. ${evidence} ${fading}`,
    spokenText: `${label}. ${evidence}`,
  };
}

function summaryStep({ label, score, components }: FundamentalFlipModel): ReviewStep {
  const bias = `Biais ${label.toLowerCase()}, score ${signed(score)} sur 100.`;
  const parts = components.map(part => `${part.label}, ${signed(part.score)} points`).join(' ; ');
  // Shared by the written and the spoken form, so that the two cannot drift apart.
  const grounds =
    'les ratios, la croissance et la rentabilité pour séparer l’orientation de fond des titres d’actualité.';
  return {
    title: 'Synthèse du contexte',
    text: `${bias} ${parts}. La somme explique le score affiché. Le classement suivant utilise uniquement ${grounds}`,
    spokenText: `Synthèse du contexte. ${bias} Le classement suivant utilise ${grounds}`,
  };
}

/** The steps that explain the score of the context, block by block. */
export function contextSteps(model: FundamentalFlipModel): ReviewStep[] {
  // Relies on the ratios being the first component. The rest follow in block order, which gives
  // eight steps with the default blocks.
  const [ratios, ...others] = model.components;
  return [
    scopeStep(model),
    weightsStep(model),
    ratiosStep(model, ratios),
    ...others.map(component => eventStep(model, component)),
    summaryStep(model),
  ];
}
