/*
 * Connects the ladder to a replay's simulated account: clicks on the ticket become calls to the
 * replay, whose answers are texts put in the ticket's message. The quantity lives in two fields,
 * the ticket's and the replay panel's, which are kept equal; the panel's wins at each drawing when
 * it exists. The route offers a context for orders placed on the ladder only while a replay
 * account exists, and the ticket is hidden without one.
 */
import { replaySignedNumber } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import { paintHidden, paintText } from '../../../shell/paint';
import { type LadderRoute, type ReplayLadder, type ReplayLadderAccount, routeRank } from '../types';
import { createPresets, drawMarketButtons, enable, positionText } from './ticket-parts';

/** The ladder's way to the simulated account of a replay, with its ticket. */
export function createReplayRoute(
  replay: ReplayLadder,
  ladder: { draw(): void; closeDialog(): void },
): LadderRoute {
  const element = (id: string) => $(id)!;
  const [ticket, position, pnl, message, breakEven] = [
    'ticket',
    'position',
    'pnl',
    'message',
    'break-even',
  ].map(name => element(`dom-replay-${name}`));
  const [buy, sell] = ['dom-buy-market', 'dom-sell-market'].map(element);
  const actions = {
    close: element('dom-close-position'),
    reverse: element('dom-reverse-position'),
    cancel: element('dom-cancel-orders'),
    flatten: element('dom-flatten'),
  };
  const quantity = $<HTMLInputElement>('dom-replay-quantity')!;
  const bracket = $<HTMLInputElement>('dom-replay-bracket')!;
  const mirrors = ['play', 'step'].map(name => ({
    copy: element(`dom-replay-${name}`),
    id: `replay-${name}`,
  }));
  // Looked up at each use and allowed to be missing; the ticket's own field then stands alone.
  const panelQuantity = () => $<HTMLInputElement>('replay-order-quantity');

  function say(text: string): void {
    paintText(message, text);
    ladder.draw();
  }

  function setQuantity(value: string): void {
    // Writes only a field that differs, which leaves the caret alone in the one being typed in.
    // Setting a value from code fires no input event, so the two listeners don't call each other.
    for (const field of [quantity, panelQuantity()]) if (field && field.value !== value) field.value = value;
    ladder.draw();
  }

  const markPreset = createPresets(element('dom-size-presets'), setQuantity);
  quantity.addEventListener('input', () => setQuantity(quantity.value));
  // Needs no copying here: the redraw takes the panel's value over into the ticket.
  panelQuantity()?.addEventListener('input', ladder.draw);
  buy.addEventListener('click', () => say(replay.place('buy', 'market', quantity.valueAsNumber)));
  sell.addEventListener('click', () => say(replay.place('sell', 'market', quantity.valueAsNumber)));
  for (const action of ['close', 'reverse', 'cancel', 'flatten'] as const)
    actions[action].addEventListener('click', () => say(replay.action(action)));
  bracket.addEventListener('change', () => say(replay.bracket(bracket.checked)));
  for (const { copy, id } of mirrors)
    copy.addEventListener('click', () => {
      // Presses the panel's real button, so the copy holds no playing state of its own; the redraw
      // then fetches the new label.
      $(id)?.click();
      ladder.draw();
    });
  element('dom-open-trades').addEventListener('click', () => {
    ladder.closeDialog();
    $('open-replay-trades')?.click();
  });

  function draw(account: ReplayLadderAccount): void {
    const unit = account.usd ? 'USD' : 'pts × contrats';
    const [open, daily] = [account.openNet, account.daily].map(
      amount => `${replaySignedNumber(amount)} ${unit}`,
    );
    paintText(
      position,
      account.quantity ? positionText(account.quantity, account.average) : 'Aucune position active',
    );
    paintText(pnl, `Open PnL net ${open} · Daily PnL net ${daily}`);
    const { value } = panelQuantity() ?? quantity;
    if (quantity.value !== value) quantity.value = value;
    markPreset(quantity.valueAsNumber);
    // The replay refuses neither side here, so only an invalid quantity disables these buttons.
    drawMarketButtons(buy, sell, quantity.valueAsNumber, () => true);
    // A short position has a negative quantity, which is truthy: -2 enables the three buttons, 0
    // disables them.
    for (const button of [breakEven, actions.close, actions.reverse]) enable(button, account.quantity);
    enable(actions.cancel, account.orders.length);
    enable(actions.flatten, account.quantity || account.orders.length);
    bracket.checked = account.bracketEnabled;
    for (const { copy, id } of mirrors) {
      const control = $<HTMLButtonElement>(id);
      if (control) paintText(copy, control.textContent ?? '');
      // A copy is disabled when its original is disabled or absent from the page.
      enable(copy, control && !control.disabled);
    }
  }

  return {
    rank: routeRank.replay,
    context(market) {
      const account = market.replayTime === undefined ? undefined : replay.account();
      return (
        account && {
          key: 'replay',
          canPlace: true,
          orders: account.orders.map(order => ({ ...order, canCancel: true })),
          position: { average: account.average, quantity: account.quantity },
          place(side, type, price) {
            // The single price goes into one of two slots: a limit at 101 gives limit 101 and no
            // stop, any other type gives no limit and stop 101.
            const [limit, stop] = type === 'limit' ? [price, undefined] : [undefined, price];
            paintText(message, replay.place(side, type, quantity.valueAsNumber, limit, stop));
          },
          cancel: order => replay.cancel(order.id),
        }
      );
    },
    drawTicket(active) {
      // An inactive route doesn't ask for the account, and so hides its ticket.
      const account = active ? replay.account() : undefined;
      paintHidden(ticket, !account);
      if (account) draw(account);
    },
    // Clears the answer to an earlier order, which would otherwise still be read when the ladder
    // opens again.
    opened: () => paintText(message, ''),
  };
}
