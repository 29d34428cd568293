import { guard } from '../../shell/guard';
import { journalAudioSection } from '../arguments/audio-sections';
import type { VoicePart } from '../arguments/types';
import type { JournalReport, ReadingScope, VoiceSnapshot } from './types';

const isOfFrame = (key: string) => key === 'selected-trend' || key.startsWith('report:trend:');

/** Builds a section of the report; one that fails is missing, and its error is logged once. */
export function readSection<Value>(key: string, read: () => Value): Value | undefined {
  return guard(`Journal du marché · lecture indisponible (${key})`, read);
}

/** Names a part, so that it is found again in a report that was built anew. */
export function partIdentity(part: VoicePart): string {
  const { liveKey, kind, key, frame, visual, text } = part;
  const section = journalAudioSection(part);
  if (liveKey) return JSON.stringify([liveKey, section]);
  const unit = frame ?? (typeof visual === 'object' ? visual.frame : undefined);
  return JSON.stringify([section, kind ?? key, unit, text]);
}

/**
 * All that the report may say now: the parts of its keys, then the other arguments. A key whose data are missing holds
 * its place, for they may be there when its turn comes.
 */
export function reportParts(
  report: JournalReport,
  snapshot: VoiceSnapshot,
  scope: ReadingScope,
  newest: (key: string) => VoicePart | undefined,
): VoicePart[] {
  const keys = report.keys(snapshot, scope);
  const frames = keys.filter(isOfFrame);
  const keyed = keys.map((liveKey): VoicePart => {
    const place = { liveKey, audioSection: journalAudioSection({ liveKey }), reportLead: true as const };
    return newest(liveKey) ?? { ...place, frameOrder: frames.indexOf(liveKey) };
  });
  const evidence = readSection('arguments complémentaires', () => report.evidence(snapshot, scope)) ?? [];
  return [...keyed, ...evidence].filter(({ text, liveKey }) => text || liveKey);
}

/** Changes when the report has something new to say. */
export function reportSignature(parts: readonly VoicePart[]): string {
  return parts.map(({ signature, text, liveKey }) => signature ?? text ?? liveKey).join('|');
}

/** Joins texts of one section that follow each other and show nothing. */
export function joinTexts(parts: readonly VoicePart[]): VoicePart[] {
  const joined: VoicePart[] = [];
  const isPlain = ({ visual, liveKey }: VoicePart) => !visual && !liveKey;
  for (const part of parts) {
    const last = joined.at(-1);
    if (last && isPlain(last) && isPlain(part) && journalAudioSection(last) === journalAudioSection(part))
      joined[joined.length - 1] = { ...last, text: `${last.text} ${part.text}` };
    else joined.push(part);
  }
  return joined;
}
