import type { Court, Intent } from '../types';
import { judgeCalm } from './calm';
import { judgeElsewhere } from './elsewhere';
import { judgeEntries } from './entries';
import { judgeExcess } from './excess';
import { judgeExits } from './exits';
import { openEyes } from './eyes';
import { judgeLimits } from './limits';
import { judgeOpenings } from './openings';
import { judgeSight } from './sight';
import { judgeStops } from './stops';

const isPending = ({ results, tries, window }: Intent) => window.owner.alive && results.length < tries;

/** Follows a run and collects what breaks the rule: exits get out, open nothing, and no protection is lost in silence. */
export function createJudge(court: Court) {
  const eyes = openEyes(court);
  const rules = [
    judgeExits,
    judgeElsewhere,
    judgeSight,
    judgeExcess,
    judgeStops,
    judgeOpenings,
    judgeLimits,
    judgeEntries,
    judgeCalm,
  ].map(judge => judge(eyes));
  return {
    /** To be called a few times a second. */
    look(): void {
      court.settle();
      eyes.isTold();
      for (const rule of rules) rule();
    },
    awaits: () => court.intents.some(isPending),
    /** Every operation has had its answer by now. */
    end(): void {
      for (const { kind } of court.intents.filter(isPending))
        eyes.breach('answer', `an operation (${kind}) never answered`);
    },
    found: (rule: string) => eyes.breaches.has(rule),
    breaches: () => [...eyes.breaches.values()],
  };
}
