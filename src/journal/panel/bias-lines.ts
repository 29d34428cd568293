import type { FinvizFeedState } from '../../providers/finviz/feed';
import { missing, newsClock, number, whole } from '../../shell/formats';
import type { FoundationCue } from '../arguments/foundation-averages';
import { formatRatio } from '../arguments/texts';
import { textTone } from '../arguments/tones';
import { barVolatilityLabel } from '../arguments/volatility-label';
import { journalPercent, journalPercentNumber, journalSignedPercentNumber } from '../formats';
import type { JournalLine } from '../journal-line';
import { commentaryVolumeReading, currentRangeBar } from '../outlook/range-position';
import type { JournalPass } from '../pass/record';
import { shownBias } from '../pass/shown-bias';
import type { JournalReaders } from '../readers';
import { sessionOddsText } from '../statistics/session-odds';
import type { SessionOdds } from '../statistics/types';
import { studyUnit } from '../units';

/** Joins what is known of some parts. */
export const joined = (parts: readonly (string | undefined | false)[], between = ' · '): string =>
  parts.filter(Boolean).join(between);

const sharedBias: readonly (string | undefined)[] = ['Range / biais partagé', 'Biais général partagé'];

/** The bias of the horizon, and where the price stands in the range of a neutral one. */
export function biasLine(pass: JournalPass): JournalLine {
  const { bias, session, context } = pass;
  const { label, tone = 'neutral' } = shownBias(pass);
  const name = bias.plan.direction === 0 && sharedBias.includes(label) ? 'Biais mixte' : label;
  return {
    text: joined([session.impulse && 'Consensus', name, context.range?.text]),
    title: context.range?.description,
    tone,
  };
}

/** The range and the activity of the unit that leads, in three parts: the middle one stands out. */
export interface RangeLine {
  before: string;
  volatility: string;
  after: string;
  title: string;
}

/** How wide the range is and how much is traded; nothing while neither is known. */
export function rangeLine({ market, units, bias, context }: JournalPass): RangeLine | undefined {
  const { now, live } = market;
  const { range } = context;
  const leading = bias.main?.bar ? bias.main : units.chartRow(studyUnit(bias));
  if (!range && !(live && leading.bar && Number.isFinite(bias.plan.direction))) return undefined;
  const active = range?.key === undefined ? leading : units.row(range.key);
  const candle = live ? currentRangeBar(active, now) : undefined;
  const volume = live ? (range ?? commentaryVolumeReading(active, now)) : undefined;
  const place = range
    ? [
        joined(['Range', range.unit], ' '),
        `Bas ${number(range.low)}`,
        `Milieu ${number(range.middle)}`,
        `Haut ${number(range.high)}`,
        `Amplitude ${number(range.width)} pts`,
      ]
    : [leading.label];
  const volatility = barVolatilityLabel(candle?.bar) || 'Volatilité H–L indisponible';
  const ratio = candle && !candle.partial ? formatRatio(active.rangeRatio) : missing;
  const sample = volume?.volumeSampleCount;
  return {
    before: joined([...place, `Ratio de volume ${formatRatio(volume?.volumeRatio)}`]),
    volatility: `${volatility} · Ratio de volatilité ${ratio}`,
    after: joined([volume?.forming && 'bougie en cours', volume?.volumePartial && 'données partielles']),
    title: sample
      ? `Les ratios comparent le volume et l’amplitude haut-bas aux ${sample} bougies clôturées précédentes sur la même unité.`
      : '',
  };
}

/** What the price does at the bounds of its range, as long as that is news. */
export function breakoutText({ market, bias, context }: JournalPass): string {
  if (!market.live) return '';
  const { baseDirection, regimeShift, regimeArgument } = bias.plan;
  if (context.range?.breakout) return context.range.breakout.text;
  return (baseDirection === 0 && regimeShift?.active && regimeArgument?.text) || '';
}

/** The setup on which an entry is allowed. */
export function setupLine({ trade }: JournalPass): JournalLine {
  const { setupLabel = '', side } = trade?.validated ?? {};
  return { text: setupLabel, tone: side === 'sell' ? 'bear-strong' : 'bull-strong' };
}

function oddsTitle({ archiveCoverage, sources }: SessionOdds): string {
  const { start, end } = archiveCoverage ?? {};
  const total = sources.reduce((sum, { weight }) => sum + weight, 0);
  const coverage =
    start &&
    end &&
    `Archive NQ importée · ${start.slice(0, 10)} au ${end.slice(0, 10)}. Résultat mesuré à la prochaine clôture.`;
  const counted = sources.map(
    ({ label, weight, n }) => `${label} · ${journalPercent(weight / total)} du poids · ${whole(n)} cas`,
  );
  return joined([coverage, ...counted], '\n');
}

/** The last reversal of the horizon, and how the next candle usually ended after such a one. */
export function recentLine({ bias, context }: JournalPass): JournalLine {
  const { recent } = bias.plan;
  const { odds } = context;
  const reading = recent?.argument && `${recent.label} · ${recent.argument.text}`;
  return {
    text: joined([reading, odds && sessionOddsText(odds)], ' | '),
    title: odds && oddsTitle(odds),
  };
}

/** The background trend by the averages of 200 bars. */
export function foundationLine(foundation: FoundationCue | undefined): JournalLine {
  if (!foundation)
    return { text: 'SMA et EMA 200 High, Close et Low · 200 bougies clôturées requises.', tone: 'neutral' };
  const { unit, context, levels, direction } = foundation;
  return {
    text: joined([unit, context, ...levels.map(({ label, price }) => `${label} ${number(price)}`)]),
    tone: textTone(direction, 'forte'),
  };
}

/** What the other markets and the heaviest companies say to the bias. */
export function intermarketLine(
  { market, bias }: JournalPass,
  { macroMarkets, nasdaqLeaders }: Pick<JournalReaders, 'macroMarkets' | 'nasdaqLeaders'>,
): JournalLine {
  const { live, replay, nasdaq } = market;
  const confirmed = bias.plan.marketConfirmation?.items.map(({ text }) => text) ?? [];
  const leaders = (live && nasdaq && nasdaqLeaders?.()) || [];
  return {
    text: joined([...confirmed, live && !replay && macroMarkets?.()?.text], '\n'),
    title: leaders
      .map(
        ({ symbol, weight, change }) =>
          `${symbol} · poids ${journalPercentNumber(weight)} % · variation ${journalSignedPercentNumber(change)} %`,
      )
      .join('\n'),
  };
}

const feedTexts: Partial<Record<FinvizFeedState, string>> = {
  idle: 'En attente d’un relevé Finviz Elite pendant la séance régulière de New York.',
  loading: 'Chargement…',
  permission: 'Autorise Finviz Elite dans API Data.',
  rights: 'Vérifie l’accès Finviz Elite dans API Data.',
  quota: 'Limite Finviz atteinte · reprise automatique.',
};

/** What the funds behind the VIX and the dollar index say, or why they say nothing. */
export function marketIndicesText(
  { market, bias }: JournalPass,
  { marketIndices }: Pick<JournalReaders, 'marketIndices'>,
): string {
  const { marketIndexBias } = bias.plan;
  if (marketIndexBias?.items.length)
    return [marketIndexBias.text, ...marketIndexBias.items.map(({ text }) => text)].join('\n');
  const state = market.live && market.nasdaq ? marketIndices?.()?.state : undefined;
  return state ? `Finviz Elite · VIXY et UUP · ${feedTexts[state] ?? 'Cotations indisponibles.'}` : '';
}

/** Whose prices the journal reads, and how old they are. */
export function statusText({ market }: JournalPass): string {
  const { contract, quote, replay, live } = market;
  if (!quote || !Number.isFinite(quote.time)) return 'En attente de données';
  const kind = replay ? 'Replay' : live ? 'Direct' : 'Dernière cotation';
  return joined([contract?.name, kind, `${newsClock(quote.time)} NY`]);
}

/** How many units lean which way, the extremes of the day and the levels close to the price. */
export function summaryText({ units }: JournalPass): string {
  const { rows, dayLevels, confluence } = units;
  const along = (side: number) => rows.filter(({ direction }) => direction === side).length;
  const [up, down, flat] = [1, -1, 0].map(along);
  const sides = [
    `${up} haussière(s)`,
    `${down} baissière(s)`,
    `${flat} en range`,
    `${rows.length - up - down - flat} sans assez d’historique`,
  ];
  return joined(
    [
      rows.length ? sides.join(' · ') : 'Coche une unité de temps pour lancer l’analyse.',
      dayLevels.map(({ label, price }) => `${label} ${number(price)}`).join(' · '),
      confluence &&
        `Attention, le prix approche d’une zone de confluence ${number(confluence.low)}–${number(confluence.high)}.`,
    ],
    ' | ',
  );
}
