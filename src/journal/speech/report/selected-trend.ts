/*
 * Gives one spoken sentence on the trend of the described unit, with a picture that carries the
 * same text. The study's own trend text comes first, the label of the bias stands in for it, and
 * with neither the result is undefined.
 */
import { visualCue } from '../../analysis/visual-cues';
import { realtimeUnit } from '../../analysis/voice-cues';
import type { VoicePart } from '../../arguments/types';
import type { JournalPass } from '../../pass/record';
import { shownBias } from '../../pass/shown-bias';
import { realtimeTrend } from '../../words';
import { reportRow } from './subject';

/** The trend of the described unit, said where no list of units is. */
export function selectedTrend(pass: JournalPass): VoicePart | undefined {
  const row = reportRow(pass);
  const trend = pass.study?.trend;
  const { direction } = pass.bias.plan;
  // A direction that isn't finite leaves no fallback, so the sentence then depends on the study's
  // text alone.
  const bias = Number.isFinite(direction)
    ? `Biais ${shownBias(pass).label ?? realtimeTrend(direction)}.`
    : undefined;
  const reading = trend?.trendText ?? bias;
  if (!reading) return undefined;
  const unit = trend?.unit ?? realtimeUnit(row);
  const text = `Tendance de l’unité ${unit}. ${reading}`;
  const frame = { key: trend?.frame ?? row.key, label: unit };
  return { text, visual: visualCue(frame, `Tendance · ${unit}`, { summary: [text] }) };
}
