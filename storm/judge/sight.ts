import type { StormWindow } from '../types';
import { type Eyes, patience } from './eyes';

/** A position that a window has shown doesn't leave its screen in silence, unless the trader chooses another account. */
export function judgeSight({ court, open, held, lasting, breach, now }: Eyes) {
  const knows = new WeakSet<StormWindow>();
  return () => {
    for (const window of open()) {
      const shown = window.shown();
      if (!held()) knows.delete(window);
      else if (window.account() !== court.account) knows.delete(window);
      else if (shown === held()) knows.add(window);
      const isGone =
        knows.has(window) && shown === 0 && !window.showsElsewhere?.() && !window.warnings().length;
      const since = lasting(`out of sight in ${window.name}`, isGone);
      if (since && now() - since > patience)
        breach('sight', `an open position left the screen of ${window.name}`);
    }
  };
}
