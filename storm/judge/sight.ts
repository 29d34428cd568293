import type { StormWindow } from '../types';
import { type Eyes, patience } from './eyes';

/** A position that a window has shown doesn't leave its screen in silence, unless the trader chooses another account. */
export function judgeSight({ court, open, held, lasting, breach, now }: Eyes) {
  const knows = new WeakSet<StormWindow>();
  /** What each window showed when nothing was open: until that changes, it tells nothing of the next position. */
  const past = new WeakMap<StormWindow, number | undefined>();
  let created: number | undefined;
  return () => {
    const position = court.book.position(court.account, court.symbol);
    const isNext = position?.created !== created;
    created = position?.created;
    for (const window of open()) {
      const shown = window.shown();
      if (!held()) past.set(window, shown);
      else if (shown !== past.get(window)) past.delete(window);
      if (!held() || isNext || window.account() !== court.account) knows.delete(window);
      else if (shown === held() && !past.has(window)) knows.add(window);
      const isGone =
        knows.has(window) && shown === 0 && !window.showsElsewhere?.() && !window.warnings().length;
      const since = lasting(`out of sight in ${window.name}`, isGone);
      if (since && now() - since > patience)
        breach('sight', `an open position left the screen of ${window.name}`);
    }
  };
}
