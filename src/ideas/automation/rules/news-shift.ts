import type { WeighedNews } from '../../../journal/adjustments/types';
import { minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';

/** A live headline with what the news make of it. */
export interface RatedHeadline {
  id: string;
  headline: string;
  time?: number;
  timePrecision?: string;
  /** From 0 to 100. */
  importance: number;
  /** "bull", "bear", or anything else for neither. */
  tone?: string;
}

/** News that matter enough to turn the bias. */
export type MajorNews = Pick<WeighedNews, 'key' | 'title' | 'time' | 'direction'>;

/** The news that may turn the bias, and whether the price has followed them. */
export interface NewsShift extends MajorNews {
  confirmed: boolean;
  /** The last close before them. */
  reference?: number;
  signature: string;
  /** French text. */
  text: string;
}

/** The bias, and the closed bars that tell how the price reacted. */
export interface NewsMarket {
  planDirection?: number;
  bars: readonly Bar[];
  fiveBars: readonly Bar[];
  atr(): number | undefined;
}

const freshFor = 15 * minute;

/** The important news of the last quarter of an hour, newest first. */
export function majorNews(
  items: readonly (MajorNews & Pick<WeighedNews, 'points' | 'verified'>)[],
  headlines: readonly RatedHeadline[],
  now: number,
): MajorNews[] {
  const isFresh = (time = Number.NaN) => time <= now && now - time <= freshFor;
  const weighed = items.filter(
    ({ time, direction, points, verified }) =>
      isFresh(time) && direction && Math.abs(points) >= (verified ? 5 : 8),
  );
  const read = headlines
    .filter(
      ({ time, timePrecision, importance }) => timePrecision !== 'day' && isFresh(time) && importance >= 75,
    )
    .map(({ id, headline, time, tone }) => ({
      key: id,
      title: headline,
      time: time!,
      direction: Number(tone === 'bull') - Number(tone === 'bear'),
    }));
  return [...weighed, ...read].sort((a, b) => b.time - a.time);
}

function shiftText({ title, direction }: MajorNews, confirmed: boolean): string {
  const head = direction
    ? `Nouveau biais potentiel ${direction > 0 ? 'HAUSSIER' : 'BAISSIER'}`
    : 'Nouvelle importante : direction indéterminée';
  const state = confirmed
    ? 'Réaction du prix confirmée sur 1 et 5 min; attente de l’accord du Journal et du contrôle statistique.'
    : 'Surveillance : deux clôtures 1 min, une clôture 5 min et déplacement d’au moins 0,5 ATR attendus.';
  return `${head} · ${title} · ${state} Le classement et le ton des manchettes sont des estimations; les fréquences historiques ne sont pas conditionnées à cette nouvelle.`;
}

/** The newest of the news that doesn't go with the bias. The previous one is followed also once the bias has turned. */
export function potentialNewsShift(
  news: readonly MajorNews[],
  { planDirection, bars, fiveBars, atr }: NewsMarket,
  previous?: NewsShift,
): NewsShift | undefined {
  const item = news.find(
    ({ direction, time, title }) =>
      !direction || direction !== planDirection || (time === previous?.time && title === previous.title),
  );
  if (!item) return undefined;
  const { key, title, time, direction } = item;
  const reference = bars.findLast(bar => (bar.endTime ?? bar.time + minute) <= time)?.c;
  const reaction = [bars.at(-2), bars.at(-1), fiveBars.at(-1)];
  const hasFollowed = reaction.every(bar => bar && bar.time >= time && (bar.c - bar.o) * direction > 0);
  const range = (hasFollowed && atr()) || 0;
  const confirmed =
    range > 0 && reference !== undefined && (bars.at(-1)!.c - reference) * direction >= range / 2;
  const signature = [key || title, time, confirmed].join('/');
  return { key, title, time, direction, confirmed, reference, signature, text: shiftText(item, confirmed) };
}
