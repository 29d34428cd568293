/*
 * Turns publications and stored series into a score, a direction and a French explanation for each
 * chosen country and for all of them together. Evidence comes from readReleases and
 * structuralEvidence, passes through selectMacroEvidence so that sources do not count twice, and
 * is split by country. In scoreCountry it is grouped into weighted pillars, whose points add up to
 * the score of the country; macroEconomy then averages the countries and applies the same verdict
 * to the means. Nothing is stored between calls, and the moment comes from the input.
 */
import type { MacroSeriesRecord } from '../series/definitions';
import { macroCountries, macroCountry } from './countries';
import { type HorizonConfig, type MacroHorizon, macroHorizons, macroPillars, type Pillar } from './horizons';
import { type ReleaseQuestion, readReleases } from './release-evidence';
import { replayMacroReleases } from './replay-releases';
import { selectMacroEvidence } from './source-policy';
import { structuralEvidence } from './structural-evidence';
import type { MacroCountryRow, MacroEvidence, MacroPillarScore, MacroRelease, MacroVerdict } from './types';

/** What the model is made of. In a replay it takes only what was known at `now`. */
export interface MacroInput extends ReleaseQuestion {
  economy: readonly MacroRelease[];
  series: readonly MacroSeriesRecord[];
  replay: boolean;
}

/** The context for equities in the chosen countries, each of the same weight. */
export interface MacroModel extends MacroVerdict {
  horizon: MacroHorizon;
  config: HorizonConfig;
  now: number;
  replay: boolean;
  rows: MacroCountryRow[];
  sourcePolicy: string;
}

const sourcePolicy =
  'FXMacroData prioritaire sur les séries comparables ; FRED et Alpha Vantage conservés en complément et en secours. La période de la donnée prime sur la date de téléchargement.';

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);

/** The points that one series gives to its pillar: age lessens them, and nobody inherits what is lost. */
export function evidencePoints(
  item: MacroEvidence,
  pillar: Pick<MacroPillarScore, 'weight' | 'items'>,
): number {
  // Only importance is in the divisor, not decay, so an ageing figure loses points that no other
  // item gains. With a weight of 40 and importances 1 and 0.6, a signal of 1 at half decay on the
  // first gives 40 × 0.5 / 1.6 = 12.5. The item must be among those of the pillar.
  const importance = sum(pillar.items.map(other => other.importance));
  return (pillar.weight * item.signal * item.importance * item.decay) / importance;
}

function verdict(score: number, coverage: number, qualified: boolean): Omit<MacroVerdict, 'status'> {
  // The score is returned even when it is not qualified; only the direction and the label fall
  // back to neutral. A qualified -10 is already bearish, 9.9 is still neutral.
  const direction = qualified && Math.abs(score) >= 10 ? Math.sign(score) : 0;
  const label = direction > 0 ? 'Haussier · positif' : direction < 0 ? 'Baissier' : 'Neutre';
  return { score, coverage, qualified, direction, label };
}

function analysisOf(pillars: readonly MacroPillarScore[], qualified: boolean): string {
  // The side is 1 or -1 and flips both the filter and the order, so the strongest pillar comes
  // first either way. Scores between -1 and 1 are named on neither side.
  const names = (side: number) =>
    pillars
      .filter(({ score }) => score * side >= 1)
      .sort((a, b) => (b.score - a.score) * side)
      .map(({ label }) => label.toLowerCase())
      .join(', ') || 'aucun signal net';
  // The assertion holds because scoreCountry builds one entry for each key of macroPillars, even
  // without items.
  const scoreOf = (pillar: Pillar) => pillars.find(({ key }) => key === pillar)!.score;
  const easing =
    scoreOf('growth') < 0 && scoreOf('rates') > 0
      ? ' L’assouplissement monétaire coexiste avec une activité dégradée : le soutien des taux ne suffit pas à écarter le risque de ralentissement.'
      : '';
  const lead = qualified ? 'Lecture des données disponibles' : 'Lecture partielle';
  return `${lead} : soutiens du score — ${names(1)} ; freins — ${names(-1)}.${easing}`;
}

function scoreCountry(evidence: MacroEvidence[], { weights }: HorizonConfig) {
  const pillars = (Object.keys(macroPillars) as Pillar[]).map((key): MacroPillarScore => {
    const pillar = { weight: weights[key], items: evidence.filter(item => item.pillar === key) };
    const score = sum(pillar.items.map(item => evidencePoints(item, pillar)));
    return { ...pillar, key, label: macroPillars[key], score, coverage: pillar.items.length ? 1 : 0 };
  });
  // The weights of each horizon add up to 100, so this is a share from 0 to 1. Growth and jobs
  // alone give (40 + 20) / 100 = 0.6 in the short term.
  const coverage = sum(pillars.map(pillar => pillar.weight * pillar.coverage)) / 100;
  // Growth alone reaches 0.5 in the long term, so the second condition keeps a single series from
  // deciding a country.
  const qualified = coverage >= 0.5 && evidence.length >= 2;
  const result = verdict(sum(pillars.map(({ score }) => score)), coverage, qualified);
  const status = !qualified
    ? 'Données insuffisantes : au moins 50 % des piliers et deux séries exploitables requis.'
    : result.direction
      ? 'Biais macro actions indicatif, sensible au régime de marché.'
      : 'Arguments équilibrés ou score sous le seuil de 10 points.';
  return { ...result, status, pillars, analysis: analysisOf(pillars, qualified) };
}

function statusOf(replay: boolean, countries: number, qualified: boolean): string {
  // A replay shows this text first, even with no country chosen or too little data.
  if (replay) return 'Replay · publications disponibles à l’heure simulée.';
  if (!countries) return 'Aucun pays sélectionné.';
  return qualified
    ? 'Synthèse des pays cochés, poids égaux ; ce score ne prédit pas le rendement du Nasdaq-100.'
    : 'Données insuffisantes pour un biais global. Charger les publications ou ajuster la sélection.';
}

/** Turns publications and US series into a bias for equities, by country and for all of them. */
export function macroEconomy(input: MacroInput): MacroModel {
  const { economy, series, horizon, now, replay } = input;
  const config = macroHorizons[horizon];
  const releases = readReleases(replay ? replayMacroReleases(economy, now) : economy, input);
  // A record without usable evidence becomes an empty list and disappears here.
  const structural = series.flatMap(record => structuralEvidence(record, horizon, now) ?? []);
  const all = selectMacroEvidence([...releases.evidence, ...structural]).sort((a, b) => b.time - a.time);
  // A repeated id would weigh twice in the mean, so it is removed; an unknown id is dropped. The
  // rows keep the order in which the countries were asked for.
  const rows = [...new Set(input.countries)]
    .flatMap(id => macroCountries.find(country => country.id === id) ?? [])
    .map(({ id, label: name, currency }): MacroCountryRow => {
      const evidence = all.filter(({ country }) => country === id);
      // The list arrives sorted by time, so these are the next three.
      const upcoming = releases.upcoming.filter(event => macroCountry(event) === id).slice(0, 3);
      return { id, name, currency, evidence, upcoming, ...scoreCountry(evidence, config) };
    });
  // Without rows the divisor becomes 1 and the mean 0 instead of NaN, which leaves the result
  // unqualified.
  const mean = (values: number[]) => sum(values) / (values.length || 1);
  const coverage = mean(rows.map(row => row.coverage));
  // Good average coverage is not enough: at least half of the countries must qualify by
  // themselves, such as two out of three.
  const qualified = coverage >= 0.5 && rows.filter(row => row.qualified).length >= rows.length / 2;
  return {
    ...verdict(mean(rows.map(row => row.score)), coverage, qualified),
    horizon,
    config,
    now,
    replay,
    rows,
    sourcePolicy,
    status: statusOf(replay, rows.length, qualified),
  };
}
