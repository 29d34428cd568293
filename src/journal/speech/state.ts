import type { VoicePart } from '../arguments/types';
import type { VisualCue } from '../types';
import type { ReadingMode, ReadingScope, VoiceSnapshot } from './types';

/** What all ways of reading know. The player alone writes it, but for the status line. */
export interface Reading {
  /** Absent while nothing is read. */
  scope?: ReadingScope;
  paused: boolean;
  /** Another speaker has the voice. */
  suspended: boolean;
  snapshot?: VoiceSnapshot;
  /** The market's time: that of the replay, else the newest time that was seen. */
  time?: number;
  replay: boolean;
  /** Says that a spoken trade call no longer holds; it comes before everything else. */
  notice?: VoicePart;
  status: string;
}

/** The place of a reading among what can be reached with the arrows. */
export interface ReadingPlace {
  /** From 0; -1 without one. */
  index: number;
  total: number;
  hasPrevious: boolean;
  hasNext: boolean;
  /** What stands there. */
  title?: string;
  time?: number;
}

/** The texts of the status line. */
export const statusTexts = {
  unsupported: 'Synthèse vocale indisponible.',
  audio: 'Annonces vocales actives.',
  arguments: 'Arguments sans son · utilise les flèches précédent / suivant.',
  nothingTicked: 'Aucune analyse sélectionnée · coche une analyse dans Filtres audio.',
  waitingArguments: 'Arguments · en attente de données pour ce graphique.',
  nothingAvailable: 'Aucune analyse disponible parmi les éléments cochés.',
  noArgument: 'Aucun argument graphique disponible parmi les éléments cochés.',
  waitingAudio: 'Audio analyse activé. Le Journal attend des cotations ou des données disponibles.',
  paused: 'Audio en pause · clique sur Reprendre pour continuer.',
} as const;

/** Why the reading stopped by itself, and what the trader can do. */
export function failureText(code: string, mode: ReadingMode | undefined): string {
  const control = mode === 'realtime' ? 'Audio temps réel' : 'Audio analyse';
  return code === 'not-allowed'
    ? `Chrome a suspendu la synthèse vocale. Clique sur ${control} pour relancer.`
    : `Synthèse vocale indisponible. Clique sur ${control} pour réessayer, ou lis le rapport dans Arguments.`;
}

/** The quote that a snapshot may be judged by; none while only the session is said. */
export function snapshotQuote({ sessionOnly, pass }: VoiceSnapshot) {
  return sessionOnly ? undefined : pass.market.quote;
}

/** The market is closed, so that no fresh quote will come soon. */
export function isMarketClosed(snapshot: VoiceSnapshot | undefined): boolean {
  return snapshot?.pass.session.cue?.context.isTrading === false;
}

/** The picture of a part. */
export function partCue({ visual }: VoicePart): VisualCue | undefined {
  return typeof visual === 'function' ? visual() : visual;
}

/** What a part is called in the bar of the chart. */
export function partTitle(part: VoicePart | undefined): string | undefined {
  return (part && typeof part.visual === 'object' && part.visual.title) || part?.text;
}
