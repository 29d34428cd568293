import type { TradeIdeaSnapshot } from '../../journal/review/types';
import type { ProbabilityPolicy, SizingSettings } from '../../journal/sizing/types';
import type { ArchiveClient } from '../../recognition/archive/client';
import type { StorageArea } from '../../shell/host';
import type { Lookup } from '../../shell/lookup';
import type { IdeaAccounts } from '../accounts/types';
import type { IdeaAnalysis, ProposedIdea } from '../model/types';
import type { IdeaSender } from '../sending/sender';
import type { ArchiveTexts } from './analysis-texts';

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

/** What the dialog needs of the panel. */
export interface IdeaDialogNeeds {
  get: Lookup;
  storage: StorageArea;
  /** Asks for a pass of the journal. */
  refresh(): void;
  sender: IdeaSender;
  margin: IdeaAccounts['margin'];
  sizingPolicy(): SizingSettings;
  archive: ArchiveTexts & Pick<ArchiveClient, 'historicalPot'>;
  canSpeak: boolean;
}

/** What its inside, which is loaded at the first opening, needs besides. */
export interface EditorNeeds extends IdeaDialogNeeds, Pick<IdeaDialog, 'frames' | 'probabilityPolicy'> {
  dialog: HTMLDialogElement;
  snapshot(): TradeIdeaSnapshot | undefined;
  announce(change: DialogChange): void;
}
