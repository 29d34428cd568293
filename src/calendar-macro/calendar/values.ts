import { missing } from '../../shell/formats';
import type { CalendarEvent, ReleaseValue } from './types';

type Values = Partial<Pick<CalendarEvent, 'forecast' | 'previous' | 'actual'>>;

/** Whether a field tells a value, not only that there is none. */
export function isPublicationValue(value: unknown): value is number | string {
  if (typeof value === 'number') return Number.isFinite(value);
  return typeof value === 'string' && !/^([-–—]*|n\/a)$/i.test(value.trim());
}

/** Whether an event ends in a figure: a speech and a holiday never do. */
export const publishesResult = ({ kind }: Pick<CalendarEvent, 'kind'>): boolean =>
  kind !== 'Speech' && kind !== 'Non-Economic';

function valueText(value: ReleaseValue | undefined): string {
  if (typeof value === 'number' && Number.isFinite(value)) return String(value);
  return (typeof value === 'string' && value.trim()) || missing;
}

/** Forecast, previous and actual value of a release as texts. */
export function economicReleaseValues({ forecast, previous, actual }: Values): [string, string, string] {
  return [valueText(forecast), valueText(previous), valueText(actual)];
}

/** The same three texts with the event's unit where they don't name it or one of their own, such as K. */
export function valuesWithUnit(event: Values & Pick<CalendarEvent, 'unit'>): [string, string, string] {
  const unit = typeof event.unit === 'string' ? event.unit.trim() : '';
  const [forecast, previous, actual] = economicReleaseValues(event).map(text =>
    unit && /\d$/.test(text) ? `${text} ${unit}` : text,
  );
  return [forecast, previous, actual];
}

/** Figures that a source writes in English, as the trader writes them. */
export const frenchFigures = (text: string): string =>
  text.replace(/(?<=\d),(?=\d{3}(?!\d))/g, '\u00a0').replace(/(?<=\d)\.(?=\d)/g, ',');

/** The three values of a release in one line. */
export function economicValuesLabel(event: Values): string {
  const [forecast, previous, actual] = economicReleaseValues(event);
  return frenchFigures(`Consensus ${forecast} · Précédent ${previous} · Résultat ${actual}`);
}
