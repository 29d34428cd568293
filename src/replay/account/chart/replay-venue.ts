/*
 * Presents the simulated account to the chart as a venue: its menu, lines, position, loss levels
 * and the buttons that place a target. What it shows is read from the running replay at each call,
 * so little is kept between calls. Many methods take a running replay for granted, so `active`
 * must hold before they are called. Placing a target goes from a button that arms the board, to
 * `grab`, to a drop that places the level.
 */
import { dollarsPerPoint } from '../../../market-time/levels/price-grid';
import { $ } from '../../../shell/lookup';
import { paintAttribute, paintDisabled, paintHidden } from '../../../shell/paint';
import type { ChartVenue } from '../../../trading/chart-orders/types';
import { riskPriceLevels } from '../../../trading/risk/limits/price-levels';
import { replayNetPnl } from '../../../trading/simulated/ledger';
import { replayRisk } from '../account-risk';
import { allLines } from '../messages';
import { replayDomAction } from '../position-actions';
import { placeReplayTarget } from '../protection/target-edits';
import { positionAt } from '../quote';
import { type ChartHost, routeReplayOrder } from './drafts';
import { bracketLine, replayOrderLevels } from './lines';

/** "Placer TP" and "Placer SL" of the simulated position. Gives what draws them. */
function setupPlacementButtons({ board, running }: ChartHost): () => void {
  const group = $('replay-chart-targets')!;
  const buttons = [
    { tag: 'TP1', button: $('replay-place-tp')! },
    { tag: 'SL1', button: $('replay-place-sl')! },
  ] as const;
  const isArmed = (tag: string) => board.placement()?.for === 'replay' && board.placement()?.tag === tag;
  for (const { tag, button } of buttons)
    button.addEventListener('click', () => {
      // Read before the board is cleared, or a second click on the same button would arm it again
      // instead of switching it off.
      const wasArmed = isArmed(tag);
      board.clearReplayChartOrder();
      if (wasArmed || !running()) return;
      board.arm({ for: 'replay', tag });
      board.say(`${tag} · Clique sur le graphique ou glisse jusqu’au prix voulu.`);
    });
  return () => {
    const state = running();
    // A drafted entry brings a pair of its own.
    paintHidden(group, !state || board.draft()?.bracket !== undefined);
    if (!state) return;
    // They stay in place while flat: the ladder's buttons below must not move at a fill.
    const isFlat = !positionAt(state).quantity;
    for (const button of group.querySelectorAll('button')) paintDisabled(button, isFlat);
    for (const { tag, button } of buttons) paintAttribute(button, 'aria-pressed', String(isArmed(tag)));
  };
}

/** The chart's orders on the simulated account. `typedLimit` is the price that waits in the order panel. */
export function createReplayVenue(host: ChartHost, typedLimit: () => number | undefined): ChartVenue {
  const { running } = host;
  return {
    id: 'replay',
    active: () => running() !== undefined,
    scope: running,
    // Copes with no running replay, unlike `route` or `levels`: the last price is then just
    // absent.
    menu: () => ({ family: 'replay', last: running()?.last?.price, visualBracket: true, oco: false }),
    route: order => routeReplayOrder(host, running()!, order),
    levels: () => replayOrderLevels(host, running()!, typedLimit()),
    close: () => host.say(replayDomAction(host, 'close'), ...allLines),
    paint: setupPlacementButtons(host),

    grab({ price }, { for: purpose, tag }) {
      // The replay is taken when the grab starts, and the drop goes to that same one.
      const state = running()!;
      if (purpose !== 'replay') return undefined;
      return {
        price,
        placing: true,
        line: to => bracketLine(tag, to),
        drop: to => placeReplayTarget(host, state, tag, to),
      };
    },

    position() {
      const { quantity, average, usd, openNet } = replayNetPnl(running()!);
      if (!quantity) return undefined;
      // The open result is given only when the ledger has a dollar figure.
      return { source: 'replay', quantity, average, openNet: usd ? openNet : undefined, canClose: true };
    },

    lossLevels() {
      const state = running()!;
      const pnl = replayNetPnl(state);
      const { risk } = replayRisk(host, state, pnl);
      // A contract with no known dollar value per point counts as 0.
      return riskPriceLevels(risk, state.last?.price, pnl.quantity, dollarsPerPoint(state.contract) ?? 0);
    },
  };
}
