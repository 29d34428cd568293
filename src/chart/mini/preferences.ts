import { dailyMinutes } from '../../feeds/mini/symbols';
import type { Settings } from '../../shell/settings';
import { createSharedChoice } from '../../shell/shared-choice';
import { type Basket, baskets, chartTimeframes, type MiniPanel, mostIntradayBars } from './baskets';

/** What the trader chose for one basket. */
export interface BasketChoice {
  symbols: readonly string[];
  minutes: number;
  count: number;
  /** Of the stocks only, as is the following. */
  extendedHours?: boolean;
  /** The count last used with the daily unit. */
  dailyCount?: number;
}

/** What the trader chose for the dock. */
export interface MiniPreferences {
  timeframes: { keys: readonly string[] };
  futures: BasketChoice;
  nasdaq: BasketChoice;
}

type Stored = Record<string, unknown> | undefined;

const among = (offered: readonly string[], stored: unknown) =>
  Array.isArray(stored) ? offered.filter(one => stored.includes(one)) : offered;

function basketChoice({ key, symbols, units, counts }: Basket, stored: Stored): BasketChoice {
  const minutes = units.find(unit => unit === stored?.minutes) ?? 5;
  const offered = counts.filter(count => minutes === dailyMinutes || count <= mostIntradayBars);
  const count = offered.find(one => one === stored?.count) ?? 60;
  const choice = { symbols: among(symbols, stored?.symbols), minutes, count };
  if (key === 'futures') return choice;
  const dailyCount = counts.find(one => one === stored?.dailyCount);
  return { ...choice, extendedHours: stored?.extendedHours !== false, ...(dailyCount && { dailyCount }) };
}

/** The preferences in a stored record; each field that is missing or unknown has its default. */
export function readPreferences(record?: unknown): MiniPreferences {
  const stored = record as Record<string, Stored> | undefined;
  const [futures, nasdaq] = baskets.map(basket => basketChoice(basket, stored?.[basket.key]));
  const units = chartTimeframes.map(({ key }) => key);
  return { timeframes: { keys: among(units, stored?.timeframes?.keys) }, futures, nasdaq };
}

/** A basket in another unit. The days remember their own count. */
export function withUnit(choice: BasketChoice, minutes: number): BasketChoice {
  const kept = choice.minutes === dailyMinutes ? { ...choice, dailyCount: choice.count } : choice;
  const count =
    minutes === dailyMinutes ? (kept.dailyCount ?? kept.count) : Math.min(mostIntradayBars, kept.count);
  return { ...kept, minutes, count };
}

/** The preferences of a window, and the way to change those of one panel. */
export interface PreferenceStore {
  read(): MiniPreferences;
  save<Key extends MiniPanel>(key: Key, choice: MiniPreferences[Key]): void;
}

/** Keeps the preferences, which all windows share. */
export function createPreferences(
  settings: Pick<Settings, 'add' | 'save'>,
  changed: () => void,
): PreferenceStore {
  const choice = createSharedChoice<MiniPreferences>(settings, {
    name: 'mini charts',
    key: 'miniChartPreferencesV1',
    parse: readPreferences,
    // In the order of the page, whichever window has added what.
    store: readPreferences,
    changed,
  });
  return {
    read: () => choice.value,
    save: (key, chosen) => void choice.change({ ...choice.value, [key]: chosen }),
  };
}
