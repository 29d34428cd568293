import { createNarrator, type Narrator } from '../../ideas/voice/narrator';
import { createProposalFocus, type ShowProposal } from '../../ideas/voice/proposal-focus';
import { createSpeechEngine } from '../../journal/speech/engine';
import type { Panel } from '../panel';
import type { Review } from './wire-review';

/** What dialog, card and popup share to speak and to show a proposal. */
export interface Voice {
  narrator: Narrator;
  showProposal: ShowProposal;
}

/** Lets the ideas take turns with the journal's voice and on the chart. */
export function wireVoice(panel: Panel, review: Review): Voice {
  const engine = createSpeechEngine();
  const narrator = createNarrator(engine, on => panel.suspendJournalAudio?.(on));
  review.onAudioFocus(() => narrator.stop());
  panel.ticks.add(1000, 71, 'speech of ideas', engine.watch);
  panel.onPageHide('speech of ideas', () => narrator.stop());
  return {
    narrator,
    showProposal: createProposalFocus((cue, reveal) => panel.chartFocus?.offer('proposal', cue, reveal)),
  };
}
