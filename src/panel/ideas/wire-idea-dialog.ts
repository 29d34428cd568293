import { ideaOpeners, setupTradeIdeas } from '../../ideas/dialog/dialog';
import type { IdeaDialog } from '../../ideas/dialog/types';
import { createIdeaSender, type IdeaSender } from '../../ideas/sending/sender';
import { createSpeechEngine } from '../../journal/speech/engine';
import { historicalCriteria } from '../../recognition/archive/pot-query';
import { $ } from '../../shell/lookup';
import { makeToolDetachable } from '../../shell/windows/floating-tools';
import type { Panel } from '../panel';
import type { Trading } from '../trading/trading';
import type { Ideas } from './ideas';

/** Builds the one sender of the dialog and of the watch's card. */
export function wireIdeaSender(panel: Panel, trading: Trading, { accounts, review }: Ideas): IdeaSender {
  return createIdeaSender({
    accounts,
    review: request => trading.risk.review(request),
    entryPolicyFor(idea, state) {
      const [{ entryNow }, snapshot] = [idea, review.latest()];
      const decide =
        entryNow && snapshot && ((price: number, asOf: number) => entryNow(snapshot, price, asOf));
      return panel.entryPolicyFor?.(idea, state, decide);
    },
    changed: panel.scheduleRender,
  });
}

/** Connects the Trade Ideas dialog to the journal, the accounts and the archive. */
export function wireIdeaDialog(panel: Panel, { accounts, review, sizing, sender }: Ideas): IdeaDialog {
  const dialog = setupTradeIdeas({
    get: $,
    storage: panel.local,
    refresh: panel.scheduleRender,
    sender,
    margin: accounts.margin,
    sizingPolicy: sizing.policy,
    archive: {
      historicalPot: (idea, options) => panel.nqArchive?.historicalPot(idea, options) ?? {},
      historicalPotStatus: () => panel.nqArchive?.historicalPotStatus() ?? '',
      historicalCriteria,
    },
    canSpeak: createSpeechEngine().supported,
  });
  review.onSnapshot('trade ideas dialog', dialog.update);
  review.wantUnits(dialog.frames);
  dialog.onChange(change => {
    // In a paused replay no quote brings the pass that would show the archive's answer.
    if (change === 'open') panel.nqArchive?.startHistoricalPot(panel.scheduleRender);
  });
  accounts.onChange(dialog.draw);
  sizing.onChange(dialog.sizingChanged);
  panel.journalReaders.probabilityPolicy = dialog.probabilityPolicy;
  const element = $<HTMLDialogElement>('trade-ideas-dialog')!;
  if (!panel.mode.android) makeToolDetachable(element, ideaOpeners);
  panel.trading?.risk.addReviewWindow(() => element.ownerDocument);
  return dialog;
}
