import { setupTradeIdeaHistory } from '../../ideas/history/history';
import { needed } from '../needed';
import type { Panel } from '../panel';
import type { Ideas } from './ideas';
import { wireAutomation } from './wire-automation';
import { wireIdeaAccounts } from './wire-idea-accounts';
import { wireIdeaDialog, wireIdeaSender } from './wire-idea-dialog';
import { wireReview } from './wire-review';
import { wireSizing } from './wire-sizing';
import { wireStrategy } from './wire-strategy';
import { wireVoice } from './wire-voice';
import { wireWatch } from './wire-watch';

/** Builds the ideas. While it is built a part may use those before it; the later ones only from its callbacks. */
export function wireIdeas(panel: Panel): void {
  if (panel.mode.detached) return;
  const trading = needed(panel.trading, 'trading');
  const journal = needed(panel.journal, 'journal');
  const ideas = {} as { -readonly [Name in keyof Ideas]: Ideas[Name] };
  ideas.accounts = wireIdeaAccounts(panel, trading);
  ideas.review = wireReview(panel, journal);
  ideas.sizing = wireSizing(panel, ideas);
  ideas.sender = wireIdeaSender(panel, trading, ideas);
  ideas.dialog = wireIdeaDialog(panel, ideas);
  ideas.voice = wireVoice(panel, ideas.review);
  ideas.strategy = wireStrategy(panel, trading, ideas.accounts);
  wireWatch(panel, ideas);
  wireAutomation(panel, ideas);
  ideas.review.readArchiveWith(setupTradeIdeaHistory(panel.statisticsHistory, panel.scheduleRender));
  panel.ideas = ideas;
}
