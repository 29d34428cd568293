import { number } from '../../shell/formats';
import type { DecisionCue, VisualCue } from '../types';
import type { SignalMark } from './types';

/** A signal as the chart draws it. */
export interface ShownMark extends Omit<SignalMark, 'time'> {
  /** Absent for a call that stands at the last bar. */
  time?: number;
  /** The trade call that is being read. */
  audio?: boolean;
  /** It rests on statistics. */
  statistical?: boolean;
}

/** A signal of the journal: that of the statistics, a named setup, or the trade call that is being read. */
export type JournalSignal = SignalMark | (DecisionCue & { audio: true });

const sideOf = ({ side }: Pick<ShownMark, 'side'>) => (side === 'buy' ? 1 : -1);

/**
 * The one signal of the journal that the chart shows: the trade call of the focus, unless its card holds its side back;
 * else the given one, which makes room for the stop and the target of a focus.
 */
export function chosenSignal(
  cue: VisualCue | undefined,
  signal: JournalSignal | undefined,
  blockedSides: ReadonlySet<number> | undefined,
): ShownMark | undefined {
  const call = cue?.decision ?? cue?.proposal;
  const isHeld = call && blockedSides?.has(sideOf(call));
  if (call && !isHeld) return { ...call, audio: true };
  if (!signal || (cue?.protectionLevels && !isHeld)) return undefined;
  if ('audio' in signal) return blockedSides?.has(sideOf(signal)) ? undefined : signal;
  return signal.setupOnly ? signal : { ...signal, statistical: true };
}

const names = { buy: ['BUY', 'Long', 'Short'], sell: ['SELL', 'Short', 'Long'] } as const;

/** What a mark says beside its triangle. */
export function signalCaption(mark: ShownMark): string {
  const { side, entry, stop, target, quantity, action, horizon, proposal, audio, setupLabel } = mark;
  const [order, position, opposite] = names[side];
  if (mark.setupOnly && setupLabel) return setupLabel;
  const price = entry === undefined ? undefined : number(entry);
  const parts: (string | false | undefined)[] = [];
  if ((audio || proposal) && quantity !== undefined) {
    let title = `${order} / ${position} proposé`;
    if (action === 'close') title = `${order} · Fermeture ${opposite}`;
    else if (action === 'reinforce') title = `${order} · Renfort proposé`;
    parts.push(title, price, `Qté ${quantity}`);
    parts.push(stop !== undefined && `SL ${number(stop)}`, target !== undefined && `TP ${number(target)}`);
    parts.push(horizon !== undefined && `${horizon} min`);
  } else if (audio) parts.push(`${order} · ${position}`, price);
  else parts.push(order, mark.statistical && 'Stat', price, mark.statistical && setupLabel);
  return parts.filter(Boolean).join(' · ');
}

/** The colour of a mark. */
export function signalColor({ side, audio, proposal, statistical }: ShownMark): string {
  const isBuy = side === 'buy';
  if (audio || proposal) return isBuy ? '#25df87' : '#ff3b4f';
  if (statistical) return isBuy ? '#48d891' : '#fa6978';
  return isBuy ? '#92edbd' : '#ff4d65';
}

/** Breaks a text between its words into lines that fit; a wider word stands alone. */
export function wrapWords(text: string, fits: (line: string) => boolean): string[] {
  const lines: string[] = [];
  for (const word of text.split(' ')) {
    const line = lines.length ? `${lines[lines.length - 1]} ${word}` : word;
    if (lines.length && fits(line)) lines[lines.length - 1] = line;
    else lines.push(word);
  }
  return lines;
}
