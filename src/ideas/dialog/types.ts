import type { ProbabilityPolicy } from '../../journal/sizing/types';
import type { IdeaAnalysis, ProposedIdea } from '../model/types';

/**
 * What happened in the dialog: a field, "Analyser" or the send button was used; it was opened; another unit is viewed;
 * or the contract, the checked units, the probability policy or the sizing settings changed.
 */
export type DialogChange = 'edit' | 'open' | 'view' | 'contract' | 'units' | 'policy' | 'sizing';

/** The dialog in which the trader has an idea judged, sized and sent. */
export interface IdeaDialog {
  open(): void;
  close(): void;
  /** Opens it on a proposal. */
  prepare(idea: ProposedIdea): void;
  /** Keys of the checked units, in their order. */
  frames(): readonly string[];
  probabilityPolicy(): ProbabilityPolicy;
  /** What it showed last; nothing while no idea is analysed. */
  analysis(): IdeaAnalysis | undefined;
  onChange(listener: (change: DialogChange) => void): void;
}
