/*
 * Opens the order journal on its real markup with a fake source and counts table rows and reads,
 * to show when a change of accounts sends a new request.
 */
import { expect, test } from 'vitest';
import { $ } from '../../shell/lookup';
import { setupOrderJournalDialog } from './dialog';
import markup from './dom.html?raw';

const order = { id: '7', time: Date.now(), symbol: 'MNQH6', type: 'LMT', side: 1, quantity: 1, filled: 0 };
const account = (key: string) => ({ key, label: key });

test('the orders are read again for a new account, and stand where a relay was only away', async () => {
  // Removes the template tags but keeps their content, which would otherwise be inert and not
  // found by the lookups.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  let connected = [account('a')];
  const read: string[] = [];
  const sources = {
    zirivez: [],
    ibkr: [],
    pollIbkr() {},
    async rithmicOrders(key: string) {
      read.push(key);
      return [order];
    },
    contractName: String,
  };
  // Builds the sources on each call, so a new value of `connected` is seen.
  const journal = setupOrderJournalDialog(
    () => ({ ...sources, rithmic: connected }),
    () => [],
  );
  const rows = () => $('order-journal-rows')!.querySelectorAll('tr').length;
  journal.open();
  await expect.poll(rows).toBe(1);
  for (const [next, shown] of [
    [[], 0],
    [[account('a')], 1],
  ] as const) {
    connected = [...next];
    journal.draw();
    // Checked without waiting: the row must return from the orders already held.
    expect(rows()).toBe(shown);
  }
  connected = [account('a'), account('b')];
  journal.draw();
  await expect.poll(rows).toBe(2);
  // One read on opening, none for the return of "a", then both accounts once "b" appears.
  expect(read).toEqual(['a', 'a', 'b']);
});
