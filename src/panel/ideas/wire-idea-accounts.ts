import { ibkrIdeaSource } from '../../brokers/ibkr/idea-source';
import { rithmicIdeaSource } from '../../brokers/rithmic/trading/idea-source';
import type { RelayIdeaNeeds } from '../../brokers/venue/idea-routes';
import { createIdeaAccounts } from '../../ideas/accounts/accounts';
import { createCloseNotes } from '../../ideas/accounts/close-notes';
import { createFlatEntries } from '../../ideas/accounts/flat-entry';
import { replaySource } from '../../ideas/accounts/replay-source';
import type { IdeaSource } from '../../ideas/accounts/source';
import type { IdeaAccounts } from '../../ideas/accounts/types';
import { zirivezSource } from '../../ideas/accounts/zirivez-source';
import { refused } from '../../trading/action-result';
import { afterReview } from '../../trading/web-order/web-order';
import type { Panel } from '../panel';
import type { Trading } from '../trading/trading';

function wireZirivezSource(panel: Panel, trading: Trading): IdeaSource {
  const { accounts, zirivez, risk, lossLimits, desk, webOrder } = trading;
  const { embedded } = panel.mode;
  return zirivezSource({
    embedded,
    accounts: () => panel.zirivezAccounts,
    chartAccount: accounts.zirivezAccount,
    chart: zirivez.chart,
    controller: zirivez.controller,
    profile: risk.profiles.profile,
    limits: lossLimits.currentZirivezRisk,
    limitsHint: lossLimits.zirivezRiskStatus,
    followsPlatform: id => desk.protectionSource(id) === 'platform',
    prepare: desk.prepareZirivezOrder,
    show: desk.showResult,
    entries: createFlatEntries(panel.session),
    reviewed: (draft, send, click) =>
      embedded
        ? afterReview(send, (execute, ended) =>
            webOrder.reviewEmbeddedZirivezAction(click, draft, execute, ended),
          )
        : send(),
  });
}

function relayNeeds(panel: Panel, { accounts, groups, risk }: Trading): RelayIdeaNeeds {
  return {
    chartAccount: accounts.chartAccount,
    context: () => panel.relayVenues?.context(),
    listed: key => groups.accounts().find(account => account.key === key),
    profiles: risk.profiles,
    grouped: groups.inForce,
    busy: groups.busy,
    run: groups.runBarAction,
    entries: createFlatEntries(panel.session),
    refuse(text) {
      const result = refused(text);
      groups.reportIbkrAction(result);
      return result;
    },
  };
}

/** Puts the four venues behind the ideas. */
export function wireIdeaAccounts(panel: Panel, trading: Trading): IdeaAccounts {
  const { replayOrders, ibkrTrading, rithmicTrading, relayVenues } = panel;
  const { accounts, groups, desk, zirivez } = trading;
  const relay = relayNeeds(panel, trading);
  const ideaAccounts = createIdeaAccounts({
    sources: {
      zirivez: wireZirivezSource(panel, trading),
      replay: replayOrders && replaySource(replayOrders.host),
      ibkr: ibkrTrading && ibkrIdeaSource(ibkrTrading.core, relay),
      rithmic: rithmicTrading && rithmicIdeaSource(rithmicTrading.core, relay),
    },
    market: panel.displayMarket,
    chartAccount: accounts.chartAccount,
    linked: groups.keys,
    closes: createCloseNotes(panel.session),
    show: result => (relayVenues?.context() ? groups.reportIbkrAction(result) : desk.showResult(result)),
    onChange(listener) {
      for (const source of [accounts, zirivez, replayOrders, relayVenues]) source?.onChange(listener);
    },
  });
  panel.journalReaders.sizingAccounts = ideaAccounts.readPositionSizingAccounts;
  return ideaAccounts;
}
