import {
  type SupportResistanceSettings,
  supportResistance,
} from '../../../chart/indicators/chart-price-indicators';
import { number, tradeDayClock, whole } from '../../../shell/formats';
import { visualCue } from '../../analysis/visual-cues';
import { journalPercent, signed } from '../../formats';
import type { JournalLine } from '../../journal-line';
import type { PassMarket } from '../../pass/record';
import type { ChartChoice } from '../../types';
import { frameName } from '../../units';
import { priceAge, trendLineAge } from '../averages';
import type { BiasStudy, ContinuationResults, PassStudy, TrendRegime } from '../types';
import { continuationRows, minimumContinuationCases, minimumDipCases } from './continuation';

/** Whether there are enough comparable trends to tell how they went on. */
const isEnough = (results: ContinuationResults | undefined): results is ContinuationResults =>
  results !== undefined && results.total >= minimumContinuationCases;

const share = (count: number, total: number) => `${journalPercent(count / total)} (${count}/${total})`;

/** The title of the section: how likely the trend goes on, where that is known. */
export function continuationTitle({ key, results }: Pick<PassStudy, 'key' | 'results'>): string {
  const unit = frameName(key);
  if (!isEnough(results)) return `Durée de la tendance et probabilités · ${unit}`;
  const continued = journalPercent(results.continued / results.total);
  return `Continuation ${continued} · ${unit} · Durée et niveaux clés`;
}

const alignments: Readonly<Record<TrendRegime['alignment'], string>> = {
  aligned: 'moyennes longues alignées',
  mixed: 'moyennes longues mixtes',
  absent: 'moyennes longues indisponibles',
};

/** How long the bias has lasted, and with how many trends it is compared. */
export function continuationContext({ study, results }: Pick<PassStudy, 'study' | 'results'>): string {
  const { regime, pending } = study;
  const parts: string[] = [];
  if (regime) {
    const { direction, age, limited, group, alignment } = regime;
    const count = `${limited ? 'au moins ' : ''}${age} bougie${age > 1 ? 's' : ''}`;
    parts.push(`${direction > 0 ? 'Haussier' : 'Baissier'} depuis ${count}`);
    parts.push(`Cohorte ${group} bougies · ${alignments[alignment]}`);
  } else parts.push('Durée du biais indisponible');
  const total = results?.total ?? 0;
  if (pending) parts.push('Calcul de l’historique en cours…');
  else if (isEnough(results)) parts.push(`${whole(total)} cas comparables · prochaine bougie`);
  else parts.push(`Historique comparable insuffisant (${total}/${minimumContinuationCases})`);
  return parts.join(' · ');
}

/** The levels that a trader watches: first word of the name, kind of the choice, colour of its line. */
const levelKinds = [
  { word: 'Support', type: 'support', color: '#ff8493', missing: 'Support à 2 tests' },
  { word: 'Résistance', type: 'resistance', color: '#79e4a3', missing: 'Résistance à 2 tests' },
  { word: 'POC', type: 'poc', color: '#ffc177', missing: 'POC' },
  { word: 'VWAP', type: 'vwap', color: '#64e1f3', missing: 'VWAP' },
] as const;

const testedLevels: Partial<SupportResistanceSettings> = { touches: 2, ticks: 10, requireSweep: false };

interface NamedLevel {
  name: string;
  price?: number;
}

/** The key levels of the unit and how far the price is from them; each one shows its line on the chart. */
export function keyLevelChoices(
  { key, study, row, volumeLevels }: Pick<PassStudy, 'key' | 'study' | 'row' | 'volumeLevels'>,
  { quote, tickSize = 0 }: Pick<PassMarket, 'quote' | 'tickSize'>,
): ChartChoice[] {
  const tested = row.priceLevels?.levels ?? supportResistance(study.bars, tickSize, testedLevels);
  const levels: NamedLevel[] = [
    ...tested.map(({ field, count, price }) => ({
      name: `${field === 'l' ? 'Support' : 'Résistance'} (${count} tests, ≤ 10 ticks)`,
      price,
    })),
    ...volumeLevels,
  ];
  for (const { word, missing } of levelKinds)
    if (!levels.some(({ name }) => name.startsWith(word))) levels.push({ name: missing });

  const unit = frameName(key);
  return levels.map(({ name, price }) => {
    const kind = levelKinds.find(({ word }) => name.startsWith(word));
    const common = { key: kind?.type ?? name, levelType: kind?.type };
    if (price === undefined) return { ...common, text: `${name} indisponible` };
    const distance = quote ? ` · prix ${signed(quote.price - price)} pts` : '';
    return {
      ...common,
      text: `${name} ${number(price)}${distance}`,
      visual: visualCue({ key, label: unit }, `${name} · ${unit}`, {
        // The title names it.
        unit: undefined,
        lines: [{ price, label: name, color: kind?.color }],
        fitLevels: true,
      }),
    };
  });
}

const sideTone = (direction: number) =>
  direction > 0 ? 'bull-strong' : direction < 0 ? 'bear-strong' : 'neutral';

function ageLine(study: BiasStudy, kind: 'SMA' | 'EMA', period: number): JournalLine {
  const series = study.averages.find(each => each.kind === kind && each.period === period);
  const age = series && priceAge(study.bars, series);
  if (!age) return { text: 'Historique insuffisant', tone: 'neutral' };
  const { direction, limited, count, since } = age;
  if (!direction) return { text: 'Prix sur la moyenne', tone: 'neutral' };
  const side = direction > 0 ? 'Au-dessus' : 'En dessous';
  return {
    text: `${side} · ${limited ? '≥' : ''}${count} b. · depuis ${tradeDayClock(since)} NY`,
    tone: sideTone(direction),
  };
}

/** How long the price has kept to one side of each average: a period, its simple and its exponential one. */
export function averageAges(study: BiasStudy): { period: number; cells: readonly JournalLine[] }[] {
  const periods = new Set(study.averages.map(({ period }) => period));
  return [...periods].map(period => ({
    period,
    cells: [ageLine(study, 'SMA', period), ageLine(study, 'EMA', period)],
  }));
}

/** How often comparable trends went on in each way, in the order of `continuationRows`. */
export function outcomeShares(results: ContinuationResults | undefined): string[] {
  return continuationRows.map(({ key }) =>
    isEnough(results) ? share(results.counts[key], results.total) : '—',
  );
}

/** How long the price has respected each trend line. */
export function trendLineAges({ study, row }: Pick<PassStudy, 'study' | 'row'>): JournalLine[] {
  return (row.trendLines?.lines ?? []).flatMap(line => {
    const age = trendLineAge(study.bars, line);
    if (!age) return [];
    const { field, count, since } = age;
    const side = field === 'l' ? 'Au-dessus de la ligne des creux' : 'Sous la ligne des sommets';
    const start = count && since !== undefined ? ` · depuis ${tradeDayClock(since)} NY` : '';
    return { text: `${side} · ${count} b.${start}`, tone: count ? sideTone(age.direction) : 'neutral' };
  });
}

/** How often the price closed back in the trend's direction after it had dipped to an average. */
export function dipLine({ study, results }: Pick<PassStudy, 'study' | 'results'>): JournalLine {
  const tone = sideTone(study.regime?.direction ?? 0);
  if (!isEnough(results)) return { text: '', tone };
  const { bounced, corrections } = results;
  const text =
    corrections >= minimumDipCases
      ? `Reprise du côté de la tendance à la clôture après un repli sur une moyenne · ${share(bounced, corrections)}`
      : `Échantillon de replis insuffisant (${corrections}/${minimumDipCases})`;
  return { text, tone };
}
