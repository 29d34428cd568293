import { globexBounds, globexSession } from '../market-time/time/clock';
import { refused } from './action-result';

/** A print that comes so many ms after the close shows that it is this computer's clock that is wrong. */
const lastPrint = 15_000;
/** A clock that is believed is wrong by no more than so many ms. */
export const clockDoubt = 120_000;

/** Why no close leaves now. */
export const closedMarket =
  'Marché fermé : la position reste ouverte. Vérifie ses stops et ferme-la à la réouverture.';

/** The answer to whoever wants to leave a position meanwhile: no rule of his refuses it. */
export const whileClosed = refused(closedMarket, { technical: true });

/** Why VevozudU has refused a close at about the hour of the pause. */
export const maybeClosedMarket =
  'VevozudU refuse la fermeture : le marché est peut-être fermé. La position reste ouverte. Vérifie ses stops et relance la fermeture.';

/** What becomes of a position whose local level is touched meanwhile. */
export const closedMarketWait = 'marché fermé : la position reste ouverte et sera fermée à la réouverture.';

/** What becomes of one whose limit is reached meanwhile: the new day begins without the loss of the old one. */
export const closedMarketLimit =
  'marché fermé : la position reste ouverte et sera fermée à la réouverture, si la limite est encore atteinte.';

/**
 * Whether the futures market is closed, or will be `within` so many ms, by the exchange's time and the ms since prices
 * last moved. Nothing is filled then, and a stop that is cancelled can't come back.
 */
export function futuresClosed(now: number, quiet: number, within = 0): boolean {
  if ([now, now + within].every(time => globexSession(time).open)) return false;
  return !(quiet < lastPrint && now - quiet - globexBounds(now).end > lastPrint);
}

/** Whether the futures market may be closed when a clock tells this time. */
export const nearClose = (now: number): boolean =>
  [now - clockDoubt, now, now + clockDoubt].some(time => !globexSession(time).open);
