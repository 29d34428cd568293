import { $ } from '../../../shell/lookup';
import { paint, paintHidden, paintText } from '../../../shell/paint';
import type { ReplayOrderType } from '../../../trading/simulated/types';
import { replayOrderTypes } from '../messages';
import { placeReplayFromDom, type TicketHost } from '../tickets';

/** The form of the simulated orders. */
export function createOrderPanel(host: TicketHost, requestChart: () => void) {
  const fold = $<HTMLDetailsElement>('replay-order-panel')!;
  const history = $<HTMLDetailsElement>('replay-order-history')!;
  const type = $<HTMLSelectElement>('replay-order-type')!;
  const [quantity, limit, stop] = ['order-quantity', 'limit-price', 'stop-price'].map(
    name => $<HTMLInputElement>(`replay-${name}`)!,
  );
  const [buy, sell, limitField, stopField, bracket] = [
    'buy',
    'sell',
    'limit-field',
    'stop-field',
    'bracket-status',
  ].map(name => $(`replay-${name}`)!);
  const priceOf = (field: HTMLInputElement) =>
    Number.isFinite(field.valueAsNumber) ? field.valueAsNumber : undefined;
  const takesClicks = () => host.running() !== undefined && fold.open && type.value === 'limit';

  function updateReplayOrderType(): void {
    host.dropDrafts();
    paintHidden(stopField, !type.value.startsWith('stop-'));
    paintHidden(limitField, !type.value.endsWith('limit'));
    const label = replayOrderTypes[type.value as ReplayOrderType];
    paintText(buy, `Acheter ${label}`);
    paintText(sell, `Vendre ${label}`);
    host.say(
      type.value === 'limit' ? 'Clique sur un prix du graphique, puis choisis Acheter ou Vendre.' : '',
      'panel',
    );
  }

  type.addEventListener('change', updateReplayOrderType);
  limit.addEventListener('input', host.dropDrafts);
  fold.addEventListener('toggle', requestChart);
  for (const [side, button] of [
    ['buy', buy],
    ['sell', sell],
  ] as const)
    button.addEventListener('click', () => {
      host.dropDrafts();
      const order = {
        side,
        type: type.value,
        quantity: quantity.valueAsNumber,
        limit: priceOf(limit),
        stop: priceOf(stop),
      };
      host.say(placeReplayFromDom(host, order), 'panel');
    });

  return {
    typedQuantity: () => quantity.valueAsNumber,
    /** The limit that the chart shows while the form is open for a limit order. */
    typedLimit: () => (takesClicks() ? priceOf(limit) : undefined),

    /** Takes a price of the chart for the limit, if the form waits for one. */
    pickReplayLimit(price: number | undefined): boolean {
      if (price === undefined || !takesClicks()) return false;
      limit.value = String(price);
      updateReplayOrderType();
      return true;
    },

    /** Forgets the prices of another replay. */
    reset(): void {
      limit.value = '';
      stop.value = '';
      history.open = false;
    },

    render(): void {
      const settings = host.running()?.bracketSettings;
      paintHidden(fold, !settings);
      if (!settings) fold.open = false;
      else if (settings.enabled) paint(bracket, 'Bracket · Actif', 'positive');
      else paint(bracket, settings.levels.length ? 'Bracket · Inactif' : 'Bracket · Régler TP/SL');
    },
  };
}
