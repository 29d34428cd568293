/*
 * Builds random scripts of a day on which nothing goes wrong: the broker's pace first, then two to
 * four trades of random shape and side, then a final close. The trade functions append to one
 * shared list, so the order of the calls is the order of the lines.
 */
import type { Dice } from './dice';

/** How quick a broker is on a sound day. */
const paces: Record<string, Record<string, number[]>> = {
  ibkr: { cancels: [0, 0, 300] },
  rithmic: { flats: [0, 100, 300] },
  vevozudu: { lag: [0, 0, 300, 1000], slow: [0, 0, 200] },
};

/** Makes what makes calm days: quick clicks, scaling, reversals and fading, and nothing goes wrong. */
export function makeCalmRun(broker: string) {
  return ({ pick, chance }: Dice): string[] => {
    const lines = ['0 calm', `0 way ${pick([20, 60, 150])}`];
    for (const [what, values] of Object.entries(paces[broker])) lines.push(`0 ${what} ${pick(values)}`);
    const click = (text: string, wait = pick([300, 700, 1000, 2000, 3000, 9000])) =>
      lines.push(`${wait} ${chance(0.9) ? 'A' : 'B'} ${text}`);

    // `held` follows the size through the clicks, so that a last `leave` fits it: 2 at first, 1
    // added and 1 left gives `leave 2`.
    function scale(side: string): void {
      let held = pick([1, 2, 3]);
      click(`${side} ${held}`);
      for (; chance(0.3); held++) click(`${side} 1`);
      for (; held > 1 && chance(0.7); held--) click('leave 1');
      if (chance(0.2)) click('reverse');
      click(pick(['close', `leave ${held}`]));
    }
    function protect(side: string): void {
      click(`${side} ${pick([1, 2])} tp=40 sl=40`);
      if (chance(0.5)) lines.push(`${pick([300, 900, 3000])} price ${pick([-11, 11])}`);
      else click('close');
    }
    function fade(side: string): void {
      // A buy rests at -8 and the price may then go to -10, beyond its limit.
      const away = side === 'buy' ? -8 : 8;
      click(`${side} 1 limit=${away}`);
      if (chance(0.5)) lines.push(`3000 price ${1.25 * away}`);
      click('cancel-all', 3000);
      click('close', 3000);
    }
    for (let trades = pick([2, 3, 4]); trades > 0; trades--)
      pick([scale, scale, protect, fade])(pick(['buy', 'sell']));
    return [...lines, '9000 A close', '9000 price 0'];
  };
}
