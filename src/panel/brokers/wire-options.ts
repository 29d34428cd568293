/*
 * Reads the options chain in live passes that show a Nasdaq-100 future and leaves the result in
 * `analysis`, from which the journal's adjustment takes it.
 */
import type { OptionsAnalysis } from '../../brokers/options/analysis';
import { applyOptionsBias } from '../../brokers/options/bias';
import { setupOptionsAnalysis } from '../../brokers/options/chain';
import { biasOrder } from '../../journal/pass/bias-chain';
import { passOrder } from '../../tables-alerts/panel-pass';
import type { Panel } from '../panel';

/** Lets the options on the Nasdaq-100 futures weigh on the journal's bias. */
export function wireOptions(panel: Panel): void {
  if (panel.mode.detached) return;
  const shownName = () => panel.market?.contract?.name ?? '';
  // NQ or MNQ, a quarterly month letter and one to four digits: `MNQH26` matches, `ESH26` doesn't.
  const needed = () => !panel.replayMarket && /^M?NQ[HMUZ]\d{1,4}$/i.test(shownName());
  const chain = setupOptionsAnalysis({
    settings: panel.settings,
    session: panel.session,
    android: panel.mode.android,
    update: panel.scheduleRender,
    needed,
  });
  panel.onPageHide('options', chain.stop);

  let analysis: OptionsAnalysis | undefined;
  panel.pass?.add(passOrder.correlations, 'options', ({ now, live }) => {
    // Overwritten in each pass, so an earlier reading can't weigh on a plan once the chart is no
    // longer live or shows something else.
    analysis = live && needed() ? chain.read(now, shownName()) : undefined;
  });
  panel.journal?.adjust(biasOrder.options, 'options', plan => applyOptionsBias(plan, analysis));
}
