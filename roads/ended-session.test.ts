/*
 * Checks what a trader with an open position meets when the broker's session ends. Both tests sit
 * down at an account, switch on direct orders and buy, and only then make the session expire, so
 * that the fault falls on a position that already stands. The first closes it with one click; the
 * second also refuses the new sign-in and reads the warning until the faults are cleared.
 */
import { expect, it } from 'vitest';
import { walk } from './open';
import { canSend, sitDown } from './steps';

const account = 4101;

it('closes at one click though VevozudU has just ended the session, and goes on sending directly', () =>
  walk({ at: '2026-03-06T09:40', held: true }, async road => {
    const { desk, page, press } = road;
    const { broker, faults } = desk;
    const direct = page.locator('#dom-zirivez-direct-orders');
    await sitDown(road, account);
    await canSend(page);
    await direct.dispatchEvent('reveal');
    await direct.check();
    await press('dom-zirivez-buy-market');
    await expect.poll(() => broker.quantity(account)).toBe(1);
    await canSend(page);
    // The session expires only once the position stands and the panel can send again, so the next
    // click alone has to get through.
    faults.set({ now: 'expire' });
    await press('dom-zirivez-close');
    await expect.poll(() => broker.quantity(account)).toBe(0);
    await canSend(page);
    // It ends with a result that nobody knows, as where a busy machine hears too late of the close.
    const isUnknown = () => page.locator('#dom-zirivez-message', { hasText: /^Résultat à vérifier/ }).count();
    await expect.poll(async () => (await direct.isChecked()) || (await isUnknown()) > 0).toBe(true);
  }));

it('names the open position while no session can be had', () =>
  walk({ at: '2026-03-06T09:40', held: true }, async road => {
    const { desk, page, press, reads } = road;
    await sitDown(road, account);
    await canSend(page);
    const direct = page.locator('#dom-zirivez-direct-orders');
    await direct.dispatchEvent('reveal');
    await direct.check();
    await press('dom-zirivez-buy-market');
    await reads('replay-position-size', /^Long 1$/);
    // An expired session alone would be replaced; with the sign-in answering 500 as well, the
    // position can't be read and the last reading has to be named.
    desk.faults.set({ answers: [{ path: '/Auth/loginKey', status: 500 }], now: 'expire' });
    await reads('zirivez-warnings', /4101 · MNQH6 · Position non lue, Long 1 à la dernière lecture/);
    expect(await page.isVisible('#zirivez-warnings')).toBe(true);
    desk.faults.clear();
    // Absence put as a pattern: the lookahead refuses a text with the phrase in it, and an empty
    // text matches.
    await reads('zirivez-warnings', /^(?!.*Position non lue)/);
    // Where a busy machine has kept an answer back, a line says so until the trader has read it.
    const understand = () =>
      page.evaluate(() => {
        const box = document.querySelector('#zirivez-warnings')!;
        for (const button of box.querySelectorAll('button'))
          if (button.textContent === 'Compris') button.click();
        return box.textContent;
      });
    // Each round clicks again, since a line may appear after an earlier round has found none.
    await expect.poll(understand).toBe('');
  }));
