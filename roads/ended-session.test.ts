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
    faults.set({ now: 'expire' });
    await press('dom-zirivez-close');
    await expect.poll(() => broker.quantity(account)).toBe(0);
    await canSend(page);
    await expect.poll(() => direct.isChecked()).toBe(true);
  }));
