import type { IdeaAccounts } from '../../ideas/accounts/types';
import type { IdeaDialog } from '../../ideas/dialog/types';
import type { IdeaSender } from '../../ideas/sending/sender';
import type { Review } from './wire-review';
import type { Sizing } from './wire-sizing';
import type { Strategy } from './wire-strategy';
import type { Voice } from './wire-voice';

declare module '../panel' {
  interface Panel {
    /** Trade ideas, their sizes, the automation and the strategy. It is there whole or not at all. */
    ideas?: Ideas;
  }
}

/** The parts of the ideas, in the order in which they are built. */
export interface Ideas {
  readonly accounts: IdeaAccounts;
  readonly review: Review;
  readonly sizing: Sizing;
  readonly sender: IdeaSender;
  readonly dialog: IdeaDialog;
  readonly voice: Voice;
  readonly strategy: Strategy;
}
