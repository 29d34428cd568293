import type { VisualCue } from '../../journal/types';

/** Puts a proposal on the chart, or takes one's own away. */
export type ShowProposal = (owner: 'card' | 'popup', cue: VisualCue | undefined) => void;

/** Shares the chart's one place for a proposal: the last one shown has it, and gives it back to the other. */
export function createProposalFocus(
  offer: (cue: VisualCue | undefined, reveal: boolean) => void,
): ShowProposal {
  const cues = new Map<string, VisualCue>();
  return (owner, cue) => {
    const had = cues.delete(owner);
    if (cue) cues.set(owner, cue);
    // The popup opens by itself: it must not pull the trader out of the past that he is looking at.
    if (cue || had) offer([...cues.values()].at(-1), cue !== undefined && owner === 'card');
  };
}
