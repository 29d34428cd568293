/*
 * Runs the Rithmic dialog on its real markup in a page, over a connection restored from a prepared
 * session. The tests cover what depends on the document: clicks that wait for an answer, and the
 * move of the dialog element into another document and back.
 */
import { expect, test } from 'vitest';
import { setOrderBookDocument } from '../../shell/lookup';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { createRithmicConnection } from './connection';
import { setupRithmicDialog } from './dialog';
import markup from './dom.html?raw';

/** The dialog of a window whose browser session knows the relays at these ports. */
function openDialog(...known: number[]) {
  // The template tags are stripped because their content would be inert and querySelector would
  // not find it.
  document.body.innerHTML = `<button id="open-rithmic"></button>${markup.replaceAll(/<\/?template[^>]*>/g, '')}`;
  const connections = known.map(port => ({ port, code: 'x' }));
  // The port doubles as the system name, so account A of one relay is not merged with that of
  // another.
  globalThis.fetch = async url =>
    Response.json({ system: new URL(String(url)).port, accounts: [{ id: 'A' }], ordersEnabled: true });
  Object.assign(globalThis, { chrome: { storage: {}, permissions: { contains: async () => true } } });
  const connection = createRithmicConnection({
    session: createMemoryArea({ rithmicRelays: { connections, selected: known[0] } }),
    health: { set() {}, failed() {} },
    changed() {},
  });
  return { connection, dialog: setupRithmicDialog(connection, { opened() {}, left() {} }) };
}

test('two clicks leave the one relay that was shown, and not the next', async () => {
  const { connection, dialog } = openDialog(8766, 8767);
  const ports = () => connection.relays().map(({ port }) => port);
  await expect.poll(ports).toEqual([8766, 8767]);
  let answer = (_: boolean) => {};
  const answered = new Promise<boolean>(resolve => (answer = resolve));
  dialog.addTrading({ draw() {}, mayLeave: () => answered });
  const leave = document.querySelector<HTMLButtonElement>('#rithmic-disconnect')!;
  leave.click();
  leave.click();
  // Both clicks are waiting by now, so a leave that looked up the chosen relay after the answer
  // could hit 8767 too.
  answer(true);
  await expect.poll(ports).not.toEqual([8766, 8767]);
  // The poll ends with the first departure; the pause gives a wrong second one time to show.
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(ports()).toEqual([8767]);
  connection.dispose();
});

test('a ticket that the floating ladder asks for opens there, and the dialog comes home', async () => {
  const { connection, dialog } = openDialog();
  const element = document.querySelector<HTMLDialogElement>('#rithmic-dialog')!;
  const frame = document.body.appendChild(document.createElement('iframe'));
  const ladder = frame.contentDocument!;
  ladder.hasFocus = () => true;
  setOrderBookDocument(ladder);
  // Removing the frame comes last, as it takes the ladder's document away with the dialog still
  // open inside.
  for (const end of [() => element.close(), () => frame.remove()]) {
    dialog.open();
    expect([element.ownerDocument, element.open]).toEqual([ladder, true]);
    end();
    await expect.poll(() => [element.ownerDocument === document, element.open]).toEqual([true, false]);
  }
  setOrderBookDocument();
  dialog.open();
  expect([element.isConnected, element.open]).toEqual([true, true]);
  connection.dispose();
});
