import type { MarketState } from '../../feeds/types';
import type { StrategyMark } from './types';

const mostMarks = 600;

/** A jump back makes a new state and rebuilds only its last stretch: the marks of a replay go with its data. */
const ownerOf = (state: MarketState): object => (state as { replayData?: object }).replayData ?? state;

/** The newest signals of each market. */
export function createMarks() {
  const lists = new WeakMap<object, StrategyMark[]>();
  const knownAt = (state: MarketState, now: number) => {
    const marks = lists.get(ownerOf(state)) ?? [];
    return (marks.at(-1)?.observedAt ?? 0) > now
      ? marks.filter(({ observedAt }) => observedAt <= now)
      : marks;
  };
  return {
    add(state: MarketState, signals: readonly StrategyMark[]): void {
      const marks = lists.get(ownerOf(state)) ?? [];
      const fresh = signals.filter(
        ({ side, time }) => !marks.some(mark => mark.side === side && mark.time === time),
      );
      const all = [...marks, ...fresh].sort((a, b) => a.observedAt - b.observedAt);
      lists.set(ownerOf(state), all.slice(-mostMarks));
    },
    /** A replay plays on from this time: what an earlier run found later may not happen again. */
    playFrom: (state: MarketState, now: number) => void lists.set(ownerOf(state), knownAt(state, now)),
    of: (state: MarketState): readonly StrategyMark[] => knownAt(state, state.replayTime ?? Infinity),
  };
}
