/*
 * Turns the dollars an account may still lose into chart prices, for the position held and for an
 * order being prepared. The remaining distances are first reckoned from closed results alone, then
 * each is laid off from a price: the average price for the position, the expected fill for an
 * order. If the view is stale, the inventory is old or another contract may be held, there are no
 * levels, since the loss would then not depend on this price alone.
 */
import { dollarsPerPoint } from '../../market-time/levels/price-grid';
import type { OrderPreview } from '../chart-orders/types';
import { lossPriceLevels } from '../risk/limits/price-levels';
import { directionOf, type Side } from '../sides';
import { signedSize } from '../zirivez/records';
import type { BrokerView } from '../zirivez/types';
import { freshReadings, zirivezLiveTotals } from './live-totals';
import { currentZirivezMll, dashboardDmll, isAmount } from './mll';
import type { LossLevel, ZirivezRiskSnapshot } from './types';

const dash = [6, 4];
const sides: Side[] = ['buy', 'sell'];
const isSize = (size: number) => Number.isInteger(size) && size > 0;

/** The account is surely flat, or holds nothing but the view's own position. */
function holdsOnlyThis({ position, accountPositions, contract }: BrokerView): boolean {
  // An absent list has no length and so fails here too: unknown holdings do not count as flat.
  if (accountPositions?.length !== (position ? 1 : 0)) return false;
  if (!position) return true;
  const here = [position, accountPositions[0]].every(({ contractId }) => contractId === contract.id);
  return here && (position.type === 1 || position.type === 2) && isSize(position.size);
}

/** The dollars that the account may still lose before each limit, its open result not counted. */
function distances(view: BrokerView, reading: ZirivezRiskSnapshot | undefined, now: number) {
  const fresh = freshReadings(view, now);
  // No open result is passed in, so this yields the balance and the closed result of the current
  // session.
  const { balance, realized } = zirivezLiveTotals(view, undefined, now);
  // The limit counts by its size, whichever sign it comes with.
  const dll = isAmount(reading?.dll) ? Math.abs(reading.dll) : 0;
  // The dashboard's daily limit goes before the local one. With 1000 and a closed result of −300,
  // 700 remains.
  const limit = dll || (view.risk?.ready === undefined ? 0 : view.risk.daily);
  return {
    margin: fresh.balance ? dashboardDmll(currentZirivezMll(reading, balance).value, balance) : undefined,
    daily: limit > 0 && fresh.daily && isAmount(realized) ? limit + realized : undefined,
    dailyTag: dll ? 'Perte jour · DLL' : 'Perte jour · local',
  };
}

/** The prices at which the position, and an order being prepared, would reach the MLL and the daily loss limit. */
export function zirivezLossPriceLevels(
  view: BrokerView | undefined,
  reading: ZirivezRiskSnapshot | undefined,
  now = Date.now(),
  preview?: OrderPreview,
): LossLevel[] {
  if (!view || view.stale || view.stats?.accountUnavailable || !holdsOnlyThis(view)) return [];
  const fresh = freshReadings(view, now);
  const perPoint = dollarsPerPoint(view.contract);
  if (!fresh.inventory || !perPoint) return [];
  const { position, contract } = view;
  const { margin, daily, dailyTag } = distances(view, reading, now);
  const last = fresh.price ? view.tradePrice : undefined;
  const held = position ? signedSize(position) : 0;
  // The held size is signed, so a short gains as the price falls: −2 from 500 to 490 at 2 USD a
  // point gives −10 × −2 × 2 = 40.
  const openAt = (price: number) => (position ? (price - position.averagePrice) * held * perPoint : 0);

  const levels: LossLevel[] = [];
  function add(
    tag: string,
    basis: number,
    quantity: number,
    distance: number | undefined,
    more?: Partial<LossLevel>,
  ) {
    for (const level of lossPriceLevels(basis, quantity * perPoint!, [[tag, distance]], contract.tickSize))
      levels.push({ ...level, ...more });
  }

  if (position) {
    const { averagePrice, size } = position;
    const projected = isAmount(last) &&
      isAmount(margin) && {
        mllProjection: { margin: margin + openAt(last), usdPerPoint: size * perPoint, contracts: size },
      };
    // Margin leaves the open result out, so it must be measured from the average price; from the
    // last price, the result so far would be ignored.
    add('Perte max · MLL', averagePrice, held, margin, projected || undefined);
    // Once the closed trades have used it up, no price of the position reaches it.
    if (isAmount(daily) && daily > 0) add(dailyTag, averagePrice, held, daily);
  }

  // An order without a price of its own is taken to fill at the last trade, if that is recent.
  const basis = preview?.price ?? last;
  if (!preview || !isSize(preview.quantity) || !isAmount(basis)) return levels;
  const { quantity } = preview;
  for (const side of preview.side ? [preview.side] : sides) {
    // The level follows the holding after the fill, so an order against the position can shrink or
    // reverse it.
    const after = held + directionOf(side) * quantity;
    const [order, holding] = side === 'buy' ? ['Achat', 'Long'] : ['Vente', 'Short'];
    // Measured from the fill price, the distance must already include what the position has made
    // or lost by then.
    if (isAmount(daily) && daily + openAt(basis) > 0)
      add(`DLL prévue · ${order} ${quantity}`, basis, after, daily + openAt(basis), { dash });
    // A planned MLL level is drawn from flat only; a held position already has its own.
    if (position || !isAmount(margin)) continue;
    const mllProjection = { margin, usdPerPoint: quantity * perPoint, contracts: quantity, planned: true };
    add(`MLL prévu · ${holding} ${quantity}`, basis, after, margin, { dash, mllProjection });
  }
  return levels;
}
