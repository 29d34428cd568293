/*
 * Maps the key of a unit to what the journal needs to judge an idea on it, and to its French name.
 * The two tables are independent: 'week' has a name but no profile, and a key without a name is
 * shown as it is.
 */
import { frames } from '../../market-time/time/frames';
import type { TradeAnalysisProfile } from './types';

type Statistics = Pick<TradeAnalysisProfile, 'resolution' | 'statisticalMinutes' | 'biasResolution'>;

/**
 * The day keeps one-minute statistics and is the only entry that adds a separate daily bias.
 */
const statistics = new Map<string, Statistics>([
  ['1m', { resolution: '1m', statisticalMinutes: 1 }],
  ['5m', { resolution: '5m', statisticalMinutes: 5 }],
  ['15m', { resolution: '15m', statisticalMinutes: 15 }],
  ['last-30m', { resolution: '30m', statisticalMinutes: 30 }],
  ['last-1h', { resolution: '1h', statisticalMinutes: 60 }],
  ['last-2h', { resolution: '2h', statisticalMinutes: 120 }],
  ['last-4h', { resolution: '4h', statisticalMinutes: 240 }],
  ['1d', { resolution: '1m', statisticalMinutes: 1, biasResolution: '1d' }],
]);

/**
 * The last entry wins in a Map, so the names written here replace those that `frames` gives for
 * the same keys.
 */
const labels = new Map<string, string>([
  ...frames.map(({ key, label }): [string, string] => [key, label]),
  ['last-30m', '30 min continu'],
  ['last-1h', '1 h continu'],
  ['last-2h', '2 h continu'],
  ['last-4h', '4 h continu'],
  ['1d', '1 jour'],
  ['1s', '1 s'],
  ['week', '1 semaine'],
]);

/** What the journal is asked for a unit on which an idea can be judged; nothing for any other. */
export function selectedTradeProfile(durationMs: number, key: string): TradeAnalysisProfile | undefined {
  const found = statistics.get(key);
  return found && { ...found, biasKey: key, weights: { [key]: 100 }, durationMs };
}

/** The French name of a unit. */
export const frameLabel = (key: string): string => labels.get(key) ?? key;
