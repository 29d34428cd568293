import type { ActionResult } from '../../trading/action-result';
import type { ZirivezAccount } from '../../trading/types';
import { setupZirivezWebOrder } from '../../trading/web-order/web-order';
import type { ZirivezDraft, ZirivezScope } from '../../trading/zirivez/types';
import type { Panel } from '../panel';
import type { Trading } from './trading';

/** The protected confirmation of the panel that is embedded in a VevozudU page. */
export interface WebOrder {
  /** Opens the review of a draft within the trader's click, or says why not. `execute` runs once he has confirmed. */
  reviewEmbeddedZirivezAction(
    event: Event | undefined,
    draft: ZirivezDraft,
    execute: () => Promise<ActionResult>,
    ended?: () => void,
  ): Promise<boolean>;
  /** Throws when the embedded page is about to write what the trader hasn't confirmed. */
  authorize(scope: ZirivezScope, path: string, body: object, record: ZirivezAccount | undefined): void;
  close(): void;
}

/** A window of the extension's own needs no permit, and has no review. */
const notEmbedded: WebOrder = {
  reviewEmbeddedZirivezAction() {
    throw new Error('Only the embedded panel reviews its orders.');
  },
  authorize() {},
  close() {},
};

/** Connects the confirmation of the embedded page. */
export function wireWebOrder(panel: Panel, trading: () => Trading): WebOrder {
  if (!panel.mode.embedded) return notEmbedded;
  const { accounts, zirivez } = trading();
  const { review, authorize, close, refresh } = setupZirivezWebOrder({
    area: panel.session,
    account: () => accounts.chartAccount(),
    status: text => trading().desk.showZirivezMessage(text),
  });
  accounts.onChange(() => {
    close();
    void refresh();
  });
  zirivez.onChange(() => zirivez.view() || close());
  void refresh();
  return { reviewEmbeddedZirivezAction: review, authorize, close };
}
