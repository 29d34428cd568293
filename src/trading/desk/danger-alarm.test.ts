/*
 * Checks that an alert waits for a market and is then recorded exactly once.
 */
import { expect, test } from 'vitest';
import { createDangerAlarm } from './danger-alarm';

test('a danger rings once, under the last market, or as soon as there is one', () => {
  const rung: string[] = [];
  let market: string | undefined;
  const { ring, follow } = createDangerAlarm(
    () => market,
    (...alert) => void rung.push(alert.join(' ')),
  );
  ring('sans stop', 'IBKR');
  follow();
  expect(rung).toEqual([]);
  market = 'MNQH6';
  follow();
  // The market goes again, so the next alert must use the remembered one.
  market = undefined;
  ring('non surveillé', 'VevozudU');
  expect(rung).toEqual(['MNQH6 IBKR sans stop', 'MNQH6 VevozudU non surveillé']);
});
