import type { Intent } from '../types';
import type { Eyes } from './eyes';

/** An alarm may come so many ms before the danger that it is about counts as one here. */
const patience = 2000;
/** An exit that didn't leave is told within so many ms. */
const exitPatience = 5000;

/**
 * On a day on which nothing goes wrong nothing rings, unless the trader has brought a danger about himself, or is still
 * in a position that he wanted to leave.
 */
export function judgeCalm({ court, now, held, orders, breach, wasInDanger, endanger }: Eyes) {
  /** Also a plain order against the position takes the trader out. */
  const leaves = ({ kind, order, held }: Pick<Intent, 'kind' | 'order' | 'held'>) =>
    kind === 'exit' || (held !== 0 && order?.startsWith(held > 0 ? 'SELL' : 'BUY'));
  const isKept = ({ results, answeredAt = 0, ...intent }: Intent) =>
    leaves(intent) &&
    now() - answeredAt < exitPatience &&
    results.some(({ outcome }) => outcome !== 'accepted');
  /** Two Market orders that cross may add up to a position that neither was meant to open. */
  const isCrossed = () => orders().filter(({ kind }) => kind === 'market').length > 1;
  /** What rests for more than the last fill has left may open a position on the other side. */
  function isLeft(): boolean {
    const last = court.book.executions.findLast(fill => fill.account === court.account)?.time ?? 0;
    return orders().some(({ kind, created, side, size, filled }) => {
      const room = side === 'sell' ? held() : -held();
      return kind !== 'market' && created <= last && room >= 0 && size - filled > room;
    });
  }
  return () => {
    if (!court.rules.isCalm) return;
    if ((held() && court.intents.some(isKept)) || isCrossed() || isLeft()) endanger();
    for (const { name, alarms } of court.windows)
      for (const { time, text } of alarms)
        if (now() - time > patience && !wasInDanger(time))
          breach('alarm', `${name} rang on a calm day: ${text}`);
  };
}
