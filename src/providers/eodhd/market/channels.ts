import { hour, minute } from '../../../market-time/time/clock';
import { ServiceError } from '../../../shell/net/service-error';
import type { EodhdDataSettings } from './settings';

const labels = { news: 'News', sentiments: 'Sentiment quotidien', economy: 'Publications économiques' };

/** One kind of data, and the setting that switches it on. */
export type ChannelName = keyof typeof labels;

/** The channels in the order in which they are told. */
export const channelNames = Object.keys(labels) as ChannelName[];

/** What a reading says of itself. */
export interface ChannelReport {
  state: 'idle' | 'verified' | 'limited' | 'error';
  message: string;
}

/** How one kind of data stands. */
export interface EodhdChannel extends ChannelReport {
  /** When it is due; never, until the trader acts, after a refusal. */
  next: number;
  /** The last successful reading. */
  received: number;
}

/** All channels. */
export type Channels = Record<ChannelName, EodhdChannel>;

/** How the service stands. */
export interface EodhdDataState {
  state: 'configured' | 'testing' | 'verified' | 'limited';
  enabled: boolean;
  message: string;
  channels: Channels;
  settings: EodhdDataSettings;
}

/** Channels that nobody has read. */
export function idleChannels(): Channels {
  const idle: EodhdChannel = { state: 'idle', message: 'Non vérifié', next: 0, received: 0 };
  return { news: idle, sentiments: idle, economy: idle };
}

/** The ms between two regular readings of a channel. */
export const cadenceOf = (name: ChannelName, { interval }: EodhdDataSettings): number =>
  ({ news: interval * 1000, sentiments: 30 * minute, economy: 5 * minute })[name];

/** Until when a failure forbids every request; 0 for one that is no quota. */
export const quotaEnd = (error: unknown, now: number): number =>
  error instanceof ServiceError && error.kind === 'quota' ? (error.retryAt ?? now + hour) : 0;

/** What a failed reading says, and when the next one is due. */
export function failureOf(
  error: unknown,
  now: number,
  { interval }: EodhdDataSettings,
): ChannelReport & { next: number } {
  if (error instanceof ServiceError && error.kind === 'rights')
    return { state: 'error', message: 'Clé ou abonnement requis pour cet accès', next: Infinity };
  const next = quotaEnd(error, now);
  if (next) return { state: 'limited', message: 'Quota atteint · reprise différée', next };
  return {
    state: 'limited',
    message: 'Réception impossible · données précédentes conservées',
    next: now + Math.max(minute, interval * 1000),
  };
}

/** The chosen channels in one state and one line. */
export function describeChannels(
  settings: EodhdDataSettings,
  channels: Channels,
  busy: boolean,
  now: number,
): EodhdDataState {
  const { enabled, interval } = settings;
  const whole = { enabled, channels: { ...channels }, settings };
  if (!enabled)
    return { ...whole, state: 'configured', message: 'EODHD News / Sentiments / Économie en pause.' };
  const chosen = channelNames.filter(name => settings[name]);
  const life = { news: Math.max(2 * minute, interval * 3000), sentiments: 65 * minute, economy: 15 * minute };
  const isIdle = chosen.every(name => channels[name].state === 'idle');
  const isSound = chosen.every(
    name => channels[name].state === 'verified' && now - channels[name].received <= life[name],
  );
  return {
    ...whole,
    state: busy ? 'testing' : isIdle ? 'configured' : isSound ? 'verified' : 'limited',
    message:
      chosen.map(name => `${labels[name]} : ${channels[name].message}`).join(' · ') ||
      'Choisis au moins une source EODHD à connecter.',
  };
}
