import type { TradeIdeaSnapshot } from '../../journal/review/types';
import type { TradeSide } from '../../journal/trade/types';
import { frameDuration } from '../../journal/unit-window';
import { dollarsPerPoint, roundToTick } from '../../market-time/levels/price-grid';
import { hour, minute } from '../../market-time/time/clock';
import { number } from '../../shell/formats';
import { isPrice, sideWord, validDuration, validIdea } from '../model/idea';
import { describeLevel, levelPrice, pointsPerUnit } from '../model/levels';
import type { DurationUnit, LevelUnit, StoredIdea, TypedIdea } from '../model/types';

/** What stands in the form; an empty field is not a number. */
export interface FormValues {
  side: TradeSide;
  entry: number;
  stop: number;
  stopUnit: LevelUnit;
  target: number;
  targetUnit: LevelUnit;
  duration: number;
  durationUnit: DurationUnit;
}

type Contract = Pick<TradeIdeaSnapshot['contract'], 'id' | 'name' | 'tickSize' | 'tickValue'>;

/** The target and the stop, with the side of the entry on which each lies for a long. */
export const formLevels = [
  { field: 'target', unit: 'targetUnit', input: 'targetInput', tag: 'TP', sign: 1 },
  { field: 'stop', unit: 'stopUnit', input: 'stopInput', tag: 'SL', sign: -1 },
] as const;

/** One of the two levels. */
export type FormLevel = (typeof formLevels)[number];

/** What the trader is asked while there is no contract, and no unit. */
export const chooseContract = 'Sélectionne un contrat sur le graphique.';
export const chooseUnit = 'Coche au moins une unité à analyser.';

const unitLength: Readonly<Record<DurationUnit, number>> = { s: 1000, m: minute, h: hour };

/** The typed duration in ms. */
const typedDuration = ({ duration, durationUnit }: FormValues): number =>
  Math.round(duration * unitLength[durationUnit]);

const isOnGrid = (price: number, { tickSize }: Contract) =>
  Math.abs(price - roundToTick(price, tickSize)) <= 1e-8;

const priceOf = (values: FormValues, { field, unit, sign }: FormLevel, contract: Contract) =>
  levelPrice(values[field], values[unit], values.entry, values.side * sign, contract);

/** The price of a level where it lies on its side of the entry. */
function placed(values: FormValues, level: FormLevel, contract: Contract): number | undefined {
  const price = isPrice(values.entry) ? priceOf(values, level, contract) : undefined;
  return isPrice(price) && (price - values.entry) * values.side * level.sign > 0 ? price : undefined;
}

function levelError(values: FormValues, level: FormLevel, contract: Contract): string | undefined {
  const { field, unit, tag, sign } = level;
  if (values[unit] === 'ticks' && !Number.isInteger(values[field]))
    return `Saisis un nombre entier de ticks pour le ${tag}.`;
  if (values[unit] === 'usd' && !dollarsPerPoint(contract))
    return 'La valeur en dollars US de ce contrat est indisponible.';
  if (priceOf(values, level, contract) === values.entry)
    return `Place le ${tag} à au moins un tick du prix d’entrée.`;
  if (placed(values, level, contract) !== undefined) return undefined;
  const position = values.side * sign > 0 ? 'au-dessus de' : 'sous';
  return `Pour un ${sideWord(values.side)}, place le ${tag} ${position} l’entrée.`;
}

/** The idea that the form tells, or in French the first thing that is wrong with it. */
export function readTypedIdea(values: FormValues, contract: Contract): TypedIdea | string {
  const { side, entry, durationUnit, targetUnit, stopUnit } = values;
  const durationMs = typedDuration(values);
  if (!isPrice(entry)) return 'Saisis un prix d’entrée supérieur à zéro.';
  if (!validDuration(durationMs)) return 'Choisis une durée d’au moins une seconde, à la seconde près.';
  const error = formLevels.map(level => levelError(values, level, contract)).find(Boolean);
  if (error) return error;
  const [target, stop] = formLevels.map(level => priceOf(values, level, contract) ?? Number.NaN);
  const trade = { side, entry, stop, target, durationMs };
  if (!validIdea(trade)) return 'Vérifie les valeurs du trade.';
  if (![entry, stop, target].every(price => isOnGrid(price, contract)))
    return `Les prix doivent respecter le tick de ${number(contract.tickSize)} point du contrat.`;
  const typed = { durationUnit, targetUnit, targetInput: values.target, stopUnit, stopInput: values.stop };
  return { ...trade, ...typed, contract: contract.id, symbol: contract.name };
}

/** What a level would be, while it is typed; empty until it can be used. */
export function levelPreview(values: FormValues, level: FormLevel, contract: Contract): string {
  const price = placed(values, level, contract);
  return price && isOnGrid(price, contract) ? describeLevel(level.tag, price, values.entry, contract) : '';
}

/** The number that keeps a level's price now that its unit is no longer `before`. */
export function convertedLevel(
  values: FormValues,
  level: FormLevel,
  before: LevelUnit,
  contract: Contract,
): number | undefined {
  const unit = values[level.unit];
  const price = placed({ ...values, [level.unit]: before }, level, contract);
  if (price === undefined || unit === 'price') return price;
  const value = Math.abs(price - values.entry) / (pointsPerUnit(unit, values.entry, contract) ?? Number.NaN);
  if (!Number.isFinite(value)) return undefined;
  return unit === 'ticks' ? Math.round(value) : Number(value.toPrecision(14));
}

/** The form of a saved or proposed idea: as it was typed where that still gives its prices, else in prices. */
export function formValuesOf(
  idea: Omit<StoredIdea, 'id' | 'contract' | 'symbol'>,
  contract: Contract,
  legacyKey: string,
): FormValues {
  const { side, entry, stop, target, bars = 0 } = idea;
  const durationUnit =
    idea.durationUnit && Object.hasOwn(unitLength, idea.durationUnit) ? idea.durationUnit : 'm';
  const duration =
    (idea.durationMs ?? bars * (frameDuration(legacyKey) ?? minute)) / unitLength[durationUnit];
  const values: FormValues = {
    side,
    entry,
    stop,
    target,
    duration,
    durationUnit,
    stopUnit: 'price',
    targetUnit: 'price',
  };
  for (const { field, unit, input, sign } of formLevels) {
    if (levelPrice(idea[input], idea[unit], entry, side * sign, contract) !== idea[field]) continue;
    values[field] = idea[input]!;
    values[unit] = idea[unit]!;
  }
  return values;
}
