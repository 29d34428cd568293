/*
 * Checks when direct sending returns after a lost session: only on the same account and contract,
 * and only if nobody ended it meanwhile.
 */
import { expect, test } from 'vitest';
import { $ } from '../../shell/lookup';
import { createDirectSending } from './direct-sending';

const place = { accountId: 4101, contractId: 'MNQH6' };

test.each([
  ['on the same account and contract', place, () => {}, true],
  ['on another contract', { ...place, contractId: 'MNQM6' }, () => {}, false],
  ['on another account', { ...place, accountId: 4102 }, () => {}, false],
  ['after a sign-in by hand', place, (direct: ReturnType<typeof createDirectSending>) => direct.end(), false],
])('a session that is back %s: direct sending', (_, back, meanwhile, expected) => {
  document.body.innerHTML = '<input id="dom-zirivez-direct-orders" type="checkbox" checked>';
  const direct = createDirectSending();
  direct.interrupt(place);
  expect(direct.isOn()).toBe(false);
  meanwhile(direct);
  // The account comes back before its contract is known.
  direct.interrupt(undefined);
  // The interruption without a place must not have wiped the remembered one, as the box was
  // already unticked.
  direct.resume(back);
  expect($<HTMLInputElement>('dom-zirivez-direct-orders')!.checked).toBe(expected);
  direct.end();
  // Ended by hand, it has no place left to resume.
  expect(direct.resume(place)).toBe(false);
});
