import type { IdeaLevel, IdeaSignal } from '../../journal/review/types';
import type { TradeIdea } from '../../journal/trade/types';
import type { VisualCue } from '../../journal/types';
import { number } from '../../shell/formats';

/** One argument of an idea: what is said, and what the chart shows meanwhile. The first step has no text. */
export interface ArgumentStep {
  text?: string;
  focus: VisualCue;
}

/** A direction as it is told of a unit. */
export function directionWord(direction: number | undefined): string {
  if (direction === undefined) return 'indisponible';
  return direction ? (direction > 0 ? 'haussier' : 'baissier') : 'neutre';
}

/** Entry, target and stop on the chart; the entry's line begins at `from`. */
export function tradeFocus(
  idea: TradeIdea,
  title: string,
  unit: string,
  time?: number,
  from?: number,
): VisualCue {
  const { side, entry, stop, target, orderType, marketImmediate } = idea;
  return {
    title,
    unit,
    fitLevels: true,
    decision: { side: side > 0 ? 'buy' : 'sell', time, entry, stop, target, orderType, marketImmediate },
    protectionLevels: [
      { tag: 'TP idée', price: target },
      { tag: 'SL idée', price: stop },
    ],
    lines: [{ label: 'Entrée idée', time: from, price: entry, color: '#9be4ff' }],
  };
}

/** A step for each signal and level; of those with one unit and title the last takes the place of the first. */
export function ideaArgumentSteps(items: readonly Partial<IdeaSignal & IdeaLevel>[]): ArgumentStep[] {
  const steps = new Map<string, ArgumentStep>();
  for (const { argument, visual, label, price, speech, ...item } of items) {
    const text = item.text || (label && Number.isFinite(price) ? `${label} à ${number(price)}` : label);
    if (argument === false || !text) continue;
    const cue = typeof visual === 'function' ? visual() : visual;
    const title = cue?.title || text;
    const focus = { ...cue, title, fitLevels: true };
    steps.set(`${cue?.frame ?? ''}\n${title}`, { text: (speech || text).replaceAll(' · ', '. '), focus });
  }
  return [...steps.values()];
}
