import type { Bar } from '../../market-time/types';
import { journalPercent } from '../formats';
import type { JournalSettings } from '../types';
import { frameName } from '../units';
import { comparableCases, minimumReversalCases, studyWindow } from './bias-study';
import { commentaryScoresForHistory, type HistoryScore, type ReadHistoryScore } from './history-scores';
import type { BiasCase, BiasStudy } from './types';

/** What the closed bars of a unit say now, and what followed when they said it before. */
export interface ComparedBias {
  key: string;
  /** The side that the bars lean to. */
  direction?: number;
  /** The side of a reversal that is active. */
  turn?: number;
  cases: readonly BiasCase[];
  reversed: number;
  /** How often the bias turned at the next bar; only with enough cases. */
  frequency?: number;
  pending: boolean;
}

/** Reads the last closed bars of a unit as the past ones were read. The scorer lasts until a bar closes. */
export function createPresentBias(): (
  study: BiasStudy,
  history: readonly Bar[],
  settings: JournalSettings,
  now: number,
) => ComparedBias | undefined {
  let known: { inputs: readonly unknown[]; read: ReadHistoryScore } | undefined;

  function readScore(
    key: string,
    history: readonly Bar[],
    settings: JournalSettings,
    now: number,
  ): HistoryScore {
    const last = history[history.length - 1];
    const inputs = [last, history[history.length - studyWindow], settings, key];
    if (!known?.inputs.every((input, index) => input === inputs[index]))
      known = { inputs, read: commentaryScoresForHistory(history.slice(-studyWindow), settings) };
    return known.read(key, last.c, now);
  }

  return (study, history, settings, now) => {
    if (!history.length) return undefined;
    const { key, pending } = study;
    const { direction, strength, shortReversal } = readScore(key, history, settings, now);
    const { cases, reversed } = direction
      ? comparableCases(study, direction, strength)
      : { cases: [], reversed: 0 };
    const isEnough = !pending && cases.length >= minimumReversalCases;
    return {
      key,
      direction,
      turn: shortReversal?.active ? shortReversal.reversal : undefined,
      cases,
      reversed,
      frequency: isEnough ? reversed / cases.length : undefined,
      pending,
    };
  };
}

/** How often a bias like that of the plan turned at the next candle, or why that can't be told. */
export function reversalText(planDirection: number, compared: ComparedBias): string {
  const { key, direction, cases, reversed, frequency, pending } = compared;
  const unit = frameName(key);
  if (!direction) return `Revirement · pas de biais comparable sur ${unit}.`;
  const next = `Prochaine bougie · ${unit}`;
  const potential = `Potentiel de revirement ${planDirection > 0 ? 'baissier' : 'haussier'}`;
  if (direction !== planDirection) return `${potential} · biais de l’unité différent du consensus · ${next}`;
  if (frequency !== undefined)
    return `${potential} · ${journalPercent(frequency)} observé (${reversed}/${cases.length}) · ${next}`;
  if (pending) return `Calcul des cas comparables… · ${next}`;
  return `Revirement · historique insuffisant (${cases.length}/${minimumReversalCases}) · ${next}`;
}
