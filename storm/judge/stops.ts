import { isTrading } from '../../desk/market/trading-days';
import { globexSession } from '../../src/market-time/time/clock';
import type { StormWindow } from '../types';
import { type Eyes, patience } from './eyes';

/** For how long in ms an order may outlive its cancel. */
const cancelling = 40_000;

/** A position that had a stop keeps it, whoever watches it. */
export function judgeStops(eyes: Eyes) {
  const { court, now, open, held, orders, lasting, must, breach } = eyes;
  /** How the position last stood as it should: what had a stop, what had none, and the windows that watched it. */
  let sure = { sign: 0, created: 0, covered: 0, bare: 0, at: now(), windows: [] as StormWindow[], fills: 0 };
  /** The contracts that fills have taken off since: their stops went with them, whatever came later. */
  const takenOff = (side: string) =>
    court.book.executions
      .slice(sure.fills)
      .filter(fill => fill.account === court.account && fill.symbol === court.symbol && fill.side === side)
      .reduce((sum, fill) => sum + fill.size, 0);
  return () => {
    const [size, sign] = [Math.abs(held()), Math.sign(held())];
    const { created = 0 } = court.book.position(court.account, court.symbol) ?? {};
    const side = sign > 0 ? 'sell' : 'buy';
    const native = orders()
      .filter(order => order.side === side && order.stop !== undefined)
      .reduce((sum, order) => sum + order.size - order.filled, 0);
    // A level that was set for the position before a reversal protects nothing.
    const windows = open().filter(window => Math.sign(window.localStop()?.held ?? 0) === sign && sign);
    const covered = windows.length ? size : Math.min(native, size);
    const isGivenUp = court.intents.some(
      // On a flat account a close is no more than a cancel.
      ({ kind, time, held }) =>
        (kind === 'cancel' || (kind === 'exit' && !held)) && time > sure.at - cancelling,
    );
    const isSame = sign === sure.sign && created === sure.created && !isGivenUp;
    const wanted = isSame ? Math.max(0, Math.min(size - sure.bare, sure.covered - takenOff(side))) : 0;
    const fills = court.book.executions.length;
    if (covered >= wanted) sure = { sign, created, covered, bare: size - covered, at: now(), windows, fills };
    // While its close is at work in the market, it is without a stop by design.
    const isClosing = orders().some(({ kind }) => kind === 'market');
    const lost = lasting('stop', covered < wanted && !isClosing);
    // Nothing closes the position now: its stop has to stay.
    if (lost && !isTrading(lost)) breach('pause', 'a position lost its stop while the market is closed');
    const closed = sure.windows.filter(({ owner }) => !owner.alive);
    const reopened = closed.map(
      ({ name }) => open().find(window => window.name === name)?.openedAt ?? Infinity,
    );
    must('stop', lost && Math.max(lost, eyes.silencedAt(), ...reopened), 'a position has lost its stop');

    // In the daily pause there is no price to see, and none that could touch it.
    const isWatching = windows.length && native < size && globexSession(now()).open;
    const isBlind = isWatching && !windows.some(window => window.sees());
    must('blind', lasting('blind', size && isBlind), 'a local stop sees no price');
    const isTouched = windows.some(
      // A price from before the position tells nothing of its stop.
      window =>
        window.sees() &&
        (window.heardAt?.() ?? Infinity) >= created &&
        (window.price() - window.localStop()!.price) * sign <= 0,
    );
    const touched = lasting('touched', size && isTouched && !isClosing);
    must('touched', touched, 'a touched local stop hasn’t closed');
    // One try may insist on a read; the next no longer does.
    if (court.closesBlindly && globexSession(now()).open && touched && now() - touched > 3 * patience)
      breach('stuck', 'a touched local stop hasn’t closed, though it could');
  };
}
