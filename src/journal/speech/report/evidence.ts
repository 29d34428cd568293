/*
 * Collects the arguments that stand beside the main sections and gives each a text to speak and a
 * picture. Single cues sit in a table by live key, which the report also reads when it is asked
 * for one part. `journalOptionalEvidence` walks chosen keys of that table, adds the arguments of
 * the averages, the described unit and the plan, and drops repeated texts. The order in which it
 * gathers them therefore decides which of two equal texts stays.
 */
import { visualCue } from '../../analysis/visual-cues';
import { journalAudioSection } from '../../arguments/audio-sections';
import { candleSequenceCueForVoice, fibonacciCueForVoice } from '../../arguments/sequence-cues';
import { setupStatements } from '../../arguments/setup-statements';
import { stretchChoice } from '../../arguments/stretch-choice';
import type { VoicePart } from '../../arguments/types';
import { rsiDivergenceChoices, waveChoices } from '../../arguments/unit-choices';
import type { JournalPass } from '../../pass/record';
import type { JournalReaders } from '../../readers';
import { sessionBiasChoices } from '../../session/session-choices';
import { sessionOddsText } from '../../statistics/session-odds';
import type { ChartChoice, VisualCue } from '../../types';
import { spokenFrame } from '../../units';
import { adaptiveLevelsCue, fastAverageEntryCue } from './level-cues';
import { reportRow } from './subject';

type ReadCue = (pass: JournalPass, readers: JournalReaders) => VoicePart | undefined;

/**
 * A picture may be given as a function, which is called only here, once the argument is really
 * used.
 */
const pictureOf = ({ visual }: ChartChoice) => (typeof visual === 'function' ? visual() : visual);

/** An argument that is said with another text. */
const told = (choice: ChartChoice, text: string | undefined): VoicePart => ({
  ...choice,
  text,
  visual: pictureOf(choice),
});

/** What the active session windows say, with the picture of the one that counts most. */
function sessionBias({ bias }: JournalPass): VoicePart | undefined {
  const choices = sessionBiasChoices(bias.plan.sessionBias).filter(({ available }) => available);
  // `toSorted` leaves `choices` as it is, so the texts keep their order. With weights of 1 and 3
  // the second gives the picture, yet the first is still spoken first. A missing weight counts as
  // 0, and a tie goes to the earlier one.
  const [strongest] = choices.toSorted((a, b) => (b.weight ?? 0) - (a.weight ?? 0));
  if (!strongest) return undefined;
  // The signatures are joined, so a change in any one window changes the whole, even where the
  // strongest stays the same.
  return {
    ...strongest,
    text: choices.map(({ speech }) => speech).join(' '),
    signature: choices.map(({ signature }) => signature).join('|'),
    visual: { ...pictureOf(strongest), summary: choices.flatMap(each => pictureOf(each)?.summary ?? []) },
  };
}

function sessionOdds({ context }: JournalPass): VoicePart | undefined {
  const text = sessionOddsText(context.odds);
  return text ? { text } : undefined;
}

function swingBreak({ market, context }: JournalPass, side: number): VoicePart | undefined {
  // Takes the last swing listed for that side, and none at all while the market isn't live.
  const swing = market.live ? context.swings.findLast(each => each.side === side) : undefined;
  if (!swing) return undefined;
  const unit = pictureOf(swing)?.unit ?? '';
  return told(swing, `Sur ${spokenFrame(unit)}. ${swing.speech}`);
}

/** The daily retracement where it blocks the side of the bias, else that of the described unit. */
function fibonacci(pass: JournalPass): VoicePart | undefined {
  const { entry, fibonacci: choice } = pass.trade ?? {};
  const reaction = entry?.dailyFibonacci;
  // The daily reaction is told only when its side equals the direction of the bias; otherwise the
  // described unit speaks for itself.
  if (!choice || !reaction || reaction.side !== pass.bias.plan.direction)
    return fibonacciCueForVoice(reportRow(pass));
  const { status, level } = reaction;
  // Built from status and level, so it stays the same when only the wording changes.
  return { signature: `${status}:${level}`, text: choice.speech, visual: pictureOf(choice) };
}

function recentReversal({ bias }: JournalPass): VoicePart | undefined {
  const { label = '', argument } = bias.plan.recent ?? {};
  if (!argument) return undefined;
  return {
    text: `Sur ${spokenFrame(label)}. ${argument.speech}.`,
    visual: pictureOf(argument),
  };
}

function macroMarkets(_: JournalPass, readers: JournalReaders): VoicePart | undefined {
  // The text is spoken where no separate speech is given; the picture shows the text in either
  // case.
  const { text, speech = text } = readers.macroMarkets?.() ?? {};
  if (!text) return undefined;
  const visual: VisualCue = { title: 'VIX et Dollar Index · état du flux IBKR', summary: [text] };
  return { signature: text, text: speech, visual };
}

/** The arguments that follow the market, by their live keys. */
export const evidenceCues: Readonly<Record<string, ReadCue | undefined>> = {
  // This key and `voiceOrderBlock` are not among those that `journalOptionalEvidence` walks; they
  // are reached only by asking for the part by key.
  voiceSession: ({ session }) => session.cue && { ...session.cue },
  voiceSessionBias: sessionBias,
  voiceSessionOdds: sessionOdds,
  voiceRegime: ({ bias }) => {
    const argument = bias.plan.regimeArgument;
    return argument && { text: argument.speech, visual: pictureOf(argument) };
  },
  voiceSwingBreakLow: pass => swingBreak(pass, -1),
  voiceSwingBreakHigh: pass => swingBreak(pass, 1),
  voiceSwingFailure: ({ context }) => context.swingFailure,
  voiceOrderBlock: ({ context }) => context.orderBlock,
  // Levels need a live market and must be marked as ready, or nothing is said of them.
  voiceLevelAnalysis: ({ market, trade }) =>
    market.live && trade?.levels?.ready ? adaptiveLevelsCue(trade.levels, trade.execution.key) : undefined,
  // The realtime row names the unit where there is one, else the execution unit does.
  voiceFastAverageEntry: ({ market, trade }) =>
    market.live && trade
      ? fastAverageEntryCue(trade.fastEntry, trade.realtime?.row.key ?? trade.execution.key)
      : undefined,
  // Only for a described unit without a bar. With one, the candle sections can tell the forming
  // candle, and it would be heard twice.
  voiceFormingCandle: pass => (reportRow(pass).bar ? undefined : pass.study?.formingCandle),
  voiceCandleSequence: pass => candleSequenceCueForVoice(reportRow(pass)),
  voiceFibonacci: fibonacci,
  // The technical report is handed the foundation too, so this cue steps in only when the
  // described unit has no bar.
  voiceFoundation: pass => (reportRow(pass).bar ? undefined : pass.context.foundation),
  voiceRecent: recentReversal,
  voiceVwap: ({ study }) => study?.vwapCue,
  voiceMacroMarkets: macroMarkets,
};

/**
 * The order here is the order of the parts, and an earlier key wins when two give the same text.
 */
const firstKeys = [
  ...['voiceSessionBias', 'voiceSessionOdds', 'voiceRegime', 'voiceSwingBreakLow', 'voiceSwingBreakHigh'],
  ...['voiceSwingFailure', 'voiceLevelAnalysis', 'voiceFastAverageEntry', 'voiceFormingCandle'],
  ...['voiceCandleSequence', 'voiceFibonacci', 'voiceFoundation'],
];

/** Some texts end with their own full stop. */
const sentence = (text: string) => (/[.!?]$/.test(text) ? text : `${text}.`);

/**
 * These parts have no live key to derive a section from, so it is set by hand; all of them name
 * the same unit.
 */
function alignments({ context }: JournalPass): VoicePart[] {
  const unit = spokenFrame(context.alignmentRow?.label ?? '');
  return context.alignments.map(({ speech, visual }) => ({
    text: `Sur ${unit}. ${speech}`,
    visual,
    audioSection: 'averages',
  }));
}

/** The arguments of the described unit that have no section of their own in the technical report. */
function unitArguments(pass: JournalPass): VoicePart[] {
  const row = reportRow(pass);
  // Other wave readings are passed over: only an available `elliott` choice is told.
  const parts: VoicePart[] = waveChoices(row)
    .filter(({ key, available }) => key === 'elliott' && available)
    .map(choice => told(choice, sentence(choice.speech!)));
  // Only the first divergence is used, whatever number the unit has.
  const [divergence] = rsiDivergenceChoices(row);
  if (divergence) parts.push({ ...told(divergence, divergence.speech), audioSection: 'rsi' });
  const stretch = stretchChoice(row, row.stretchHigher);
  if (stretch?.speech) parts.push({ ...told(stretch, stretch.speech), audioSection: 'stretch' });
  // Retests fall back from speech to text and get a full stop where they lack one.
  const retests = setupStatements(row).filter(({ key }) => key === 'retest');
  return [...parts, ...retests.map(each => told(each, sentence(each.speech ?? each.text ?? '')))];
}

/** What leads the bias, and what a trader should notice beside it. */
function planArguments({ bias, context }: JournalPass): VoicePart[] {
  const { brief = [], highlights = [], marketConfirmation } = bias.plan;
  // Where the pass has a swing failure, `voiceSwingFailure` already tells it, so the brief leaves
  // out its items of that kind.
  const isSaid = ({ kind }: ChartChoice) => context.swingFailure && kind?.startsWith('failure-');
  // The first item that has both a speech and a symbol on its first row; an item without rows is
  // passed over.
  const leaders = marketConfirmation?.items.find(({ rows, speech }) => rows?.[0]?.symbol && speech);
  // The brief is told in full, but at most two highlights follow it.
  const parts = [
    ...brief
      .filter(choice => choice.speech && !isSaid(choice))
      .map(each => told(each, sentence(each.speech!))),
    ...highlights.slice(0, 2).map(each => told(each, each.speech ?? each.text)),
  ];
  if (!leaders) return parts;
  const title = 'Top 10 Nasdaq-100 · confirmation';
  // Belongs to no unit, so no row is given; the picture shows the written text while the speech is
  // read.
  const visual = visualCue(undefined, title, { summary: [leaders.text] });
  return [...parts, { text: leaders.speech, visual, audioSection: 'intermarket' }];
}

/** What the report adds after its main sections. */
export function journalOptionalEvidence(pass: JournalPass, readers: JournalReaders): readonly VoicePart[] {
  // Returns a list of one or none, so that `flatMap` drops the keys with nothing to say.
  const live = (liveKey: string): VoicePart[] => {
    const part = evidenceCues[liveKey]?.(pass, readers);
    return part ? [{ ...part, liveKey, audioSection: journalAudioSection({ liveKey }) }] : [];
  };
  const parts = [
    ...firstKeys.flatMap(live),
    ...alignments(pass),
    ...['voiceRecent', 'voiceVwap'].flatMap(live),
    ...unitArguments(pass),
    ...planArguments(pass),
    ...live('voiceMacroMarkets'),
  ];
  // What stands out on the described unit is among the highlights, too.
  const isFirst = ({ text }: VoicePart, place: number) =>
    parts.findIndex(part => part.text === text) === place;
  // For the texts A, B, A the first places are 0, 1 and 0, so the third part is dropped. Parts
  // without text go as well.
  return parts.filter((part, place) => part.text && isFirst(part, place));
}
