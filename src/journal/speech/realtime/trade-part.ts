/*
 * Writes the decided trade of the pass as one French announcement, or gives nothing when it
 * doesn't suit the unit or the price. The decision is checked first against the direction of the
 * unit, then against its own stop and target. Small helpers then write the entry, stop and size
 * sentences, which are joined into a single text. The id follows the setup and its event rather
 * than the price levels.
 */
import { plural } from '../../../shell/french';
import { realtimeUnit } from '../../analysis/voice-cues';
import type { VoicePart } from '../../arguments/types';
import { audioNumber, spokenPrice } from '../../formats';
import { shownSetupGrade, ungraded } from '../../grades/scale';
import type { TradeCall } from '../../grades/types';
import type { JournalPass } from '../../pass/record';
import type { JournalRow } from '../../types';
import { frameName, spokenFrame } from '../../units';
import { spokenSizing } from '../report/sizing-cue';
import { joinSentences, sideWord } from '../report/subject';
import { isImmediate, tradeCallForVoice } from '../report/trade-call';

/** What the trader waits for, or what has just happened. */
function entryText({ entryPolicy }: TradeCall, immediate: boolean): string {
  const { name, price, kind } = entryPolicy.reference;
  // An immediate entry without a finite reference price falls through to the pullback sentences.
  if (immediate && Number.isFinite(price)) return `Seuil de confirmation franchi à ${spokenPrice(price)}.`;
  if (name) return `Repli sur ${name}. Revalider au contact.`;
  return kind === 'fast-average-zone'
    ? 'Repli vers la zone EMA et SMA 9 et 10. Revalider au contact.'
    : 'Entrée conditionnelle sur un niveau de repli. Revalider au contact.';
}

function stopText({ side, atr, atrFrame, levelAnalysis }: TradeCall): string | undefined {
  const { anchor } = levelAnalysis.wick;
  // One test covers both numbers: if either is NaN, undefined or infinite, the sum isn't finite.
  // With 12 and 19985 it is 19997, and the sentence is told.
  if (!Number.isFinite(atr + anchor)) return undefined;
  const place = side === 'buy' ? 'sous' : 'au-dessus de';
  const unit = spokenFrame(frameName(atrFrame));
  return `Stop ${place} la référence mèches et structure à ${spokenPrice(anchor)}. ATR ${audioNumber(atr)} points sur ${unit}.`;
}

function sizeText(pass: JournalPass, { sizing }: TradeCall): string | undefined {
  const { suggested = 0, conditional } = sizing ?? {};
  // Only a whole, positive quantity is announced. 0, 1.5 or no sizing falls back to the simulated
  // quantity, and without a simulation no size is said.
  if (Number.isInteger(suggested) && suggested > 0) {
    const condition = conditional ? ' à confirmer selon le compte' : '';
    return `${suggested} contrat${plural(suggested)}${condition}.`;
  }
  const { simulation } = spokenSizing(pass) ?? {};
  if (!simulation) return undefined;
  const { quantity, equity, cushion } = simulation;
  return `Quantité simulée ${quantity} sur le compte prop firm de ${audioNumber(equity)} dollars et ${audioNumber(cushion)} de drawdown.`;
}

/** The journal's trade as a real-time announcement, while it goes with the unit and its levels still stand. */
export function realtimeTradePart(pass: JournalPass, row: JournalRow, price: number): VoicePart | undefined {
  const decision = pass.grades?.decision;
  if (!decision) return undefined;
  const { side, entry, stop, target, setupLabel, entryPolicy } = decision;
  const direction = side === 'buy' ? 1 : -1;
  // A unit with a direction must match the side of the trade. A neutral unit accepts it only while
  // the plan of the pass is neutral too.
  const isOpposed = row.direction ? row.direction !== direction : pass.bias.plan.direction !== 0;
  // Multiplying by the direction lets one test serve both sides. A long at 20000 with stop 19980
  // and target 20030 gives 20 and 30; a short with its stop at 20020 also gives 20. At 0 the level
  // is reached and the trade is dropped.
  if (isOpposed || (price - stop) * direction <= 0 || (target - price) * direction <= 0) return undefined;

  const immediate = isImmediate(decision);
  const { reference } = entryPolicy;
  const grade = shownSetupGrade(spokenSizing(pass)?.visual.setupGrade?.grade);
  const kind = immediate ? 'au marché, prix indicatif' : 'limite';
  const text = joinSentences([
    `Sur ${realtimeUnit(row)}, ${sideWord(direction)} ${kind} ${spokenPrice(entry)}.`,
    setupLabel && `${setupLabel}.`,
    `Stop ${spokenPrice(stop)}. Objectif ${spokenPrice(target)}.`,
    grade !== ungraded && `Setup ${grade}.`,
    entryText(decision, immediate),
    stopText(decision),
    sizeText(pass, decision),
  ]);
  // An immediate entry is told apart by the time of its reference, so a new confirmation gets a
  // new id. A waiting one uses the kind, so a reference time that moves doesn't repeat it.
  const event = immediate ? reference.time : reference.kind;
  return {
    id: ['trade', side, setupLabel, immediate, event, reference.name].join(':'),
    text,
    audioSection: 'trade',
    visual: { ...tradeCallForVoice(pass).visual, summary: [text] },
  };
}
