/*
 * Puts the bias of the journal and the agreement between its units into words. The conclusion
 * joins a one-word verdict with the order and a line for each timeframe, while the confluence
 * counts the units that lean the same way. Both ask the same entry guard whether the confluence
 * opposes the bias, so the two texts can't contradict each other on that point.
 */
import { counted, plural } from '../../../shell/french';
import { visualCue } from '../../analysis/visual-cues';
import type { VoicePart } from '../../arguments/types';
import type { ConsensusTimeframe } from '../../outlook/types';
import type { JournalPass } from '../../pass/record';
import { shownBias } from '../../pass/shown-bias';
import { journalConfluenceEntryBlock } from '../../trade/entry/entry-guards';
import { frameName, spokenFrame } from '../../units';
import { realtimeTrend } from '../../words';
import { joinSentences, reportRow, sideWord, topDownRows } from './subject';

const directionWords = new Map([
  [1, 'haussier'],
  [-1, 'baissier'],
  [0, 'neutre'],
]);

/**
 * A direction of 0 is known and means neutral; undefined and NaN are not known.
 */
const isKnown = (direction: number | undefined): direction is number => Number.isFinite(direction);
/**
 * A bias without a direction is put to the guard as 0.
 */
const opposedBy = ({ context, bias }: JournalPass) =>
  journalConfluenceEntryBlock(context.consensus.confluence, bias.plan.direction ?? 0);

/** What the bias comes to, in one word. */
function verdict(pass: JournalPass): string {
  const { direction } = pass.bias.plan;
  // The order of the tests matters: opposition says to wait even where the direction is unknown,
  // and only after that is a missing direction called unavailable.
  if (opposedBy(pass)) return 'Attendre';
  if (!isKnown(direction)) return 'Indisponible';
  // A reversal on the side of the bias itself also means waiting; one on the other side doesn't
  // change the word.
  if (direction && pass.trade?.entry.reversal?.side === direction) return 'Attendre';
  return direction ? sideWord(direction) : 'Neutre, attendre';
}

function unitText({ label, direction, selected }: ConsensusTimeframe): string {
  // The cast lets an undefined direction reach the map, where it finds nothing and becomes
  // `indisponible`.
  const word = directionWords.get(direction as number) ?? 'indisponible';
  if (label === 'Daily') return `Le biais Daily est ${word}.`;
  // Only a selected unit with a side is told as Long or Short; a selected unit at 0 is still read
  // as a neutral bias.
  return selected && direction
    ? `Sur ${spokenFrame(label)}, ${sideWord(direction)}.`
    : `Sur ${spokenFrame(label)}, biais ${word}.`;
}

/** The conclusion of the report: the bias, the order that it allows and the units behind it. */
export function consensusForVoice(pass: JournalPass): VoicePart | undefined {
  const { bias, context, session, grades } = pass;
  const { timeframes } = context.consensus;
  // Nothing is said only when both are missing; timeframes alone still give a text, with
  // `Indisponible` as its verdict.
  if (!isKnown(bias.plan.direction) && !timeframes.length) return undefined;
  const opposed = opposedBy(pass);
  const { order, orderLabel } = grades?.shown?.consensus ?? {};
  // A grade card without an order adds a word to wait. Under opposition the verdict already says
  // so, and the order label is left out below.
  const isWaiting = !opposed && grades?.card && !order;
  const word = verdict(pass);
  const { label } = shownBias(pass);
  const text = joinSentences([
    isWaiting ? `Biais du Journal. ${word}. Attendre.` : `Consensus du Journal. ${word}.`,
    label && `${label}.`,
    session.impulse?.speech,
    !opposed && orderLabel && `${orderLabel}.`,
    ...timeframes.map(unitText),
  ]);
  return { text, visual: visualCue(reportRow(pass), 'Consensus du Journal', { summary: [text] }) };
}

const confluenceTitle = 'Confluence des unités';

/** How many of the units lean like the bias; with each of them unless it must be short. */
function alignmentText(pass: JournalPass, concise: boolean): string | undefined {
  const { plan } = pass.bias;
  const lists = [topDownRows(pass), plan.consensus?.units, plan.recap];
  // The first list with entries wins outright; the lists are never merged.
  const list = lists.find(units => units?.length) ?? [];
  const units = list.filter(({ key, direction }) => key && isKnown(direction));
  // A single unit can't agree with anything, so the caller falls back on its other text.
  if (units.length < 2) return undefined;
  // Neutral units count in the total. With a bias of 1 and units at 1, 1, -1 and 0, the text says
  // 2 of 4.
  const aligned = units.filter(({ direction }) => direction === plan.direction).length;
  return joinSentences([
    `${confluenceTitle}.`,
    plan.direction
      ? `${counted(aligned, 'unité')} sur ${units.length} alignée${plural(aligned)} sur le consensus.`
      : 'Pas de direction commune au consensus.',
    ...(concise
      ? []
      : units.map(
          ({ key, label, direction }) =>
            `${spokenFrame(label || frameName(key))}, biais ${realtimeTrend(direction)}.`,
        )),
  ]);
}

/** Whether the units carry the bias. */
export function confluenceForVoice(pass: JournalPass, concise: boolean): VoicePart | undefined {
  const { confluence } = pass.context.consensus;
  let text: string | undefined;
  if (confluence) {
    const { aligned, total, direction } = confluence;
    // The guard's reason comes before the count. French keeps the singular for 0 and 1, hence the
    // verb that changes from 2 on.
    const reason =
      opposedBy(pass)?.reason ??
      `${counted(aligned, 'unité')} de fond sur ${total} ${aligned < 2 ? 'appuie' : 'appuient'} le sens ${direction === 1 ? 'Long' : 'Short'}.`;
    text = `${confluenceTitle}. ${reason}`;
  } else {
    const { spoken } = pass.context.unitConfluence ?? {};
    // The pass's own sentence is used only when too few units have a direction; without either
    // there is no part.
    text = alignmentText(pass, concise) ?? (spoken && `${confluenceTitle}. ${spoken}`);
  }
  return text
    ? { text, visual: visualCue(reportRow(pass), confluenceTitle, { summary: [text] }) }
    : undefined;
}
