import { expect, test } from 'vitest';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { createRithmicConnection } from './connection';
import { setupRithmicDialog } from './dialog';
import markup from './dom.html?raw';

test('two clicks leave the one relay that was shown, and not the next', async () => {
  document.body.innerHTML = `<button id="open-rithmic"></button>${markup.replaceAll(/<\/?template[^>]*>/g, '')}`;
  const connections = [8766, 8767].map(port => ({ port, code: 'x' }));
  globalThis.fetch = async url =>
    Response.json({ system: new URL(String(url)).port, accounts: [{ id: 'A' }], ordersEnabled: true });
  Object.assign(globalThis, { chrome: { storage: {}, permissions: { contains: async () => true } } });
  const connection = createRithmicConnection({
    session: createMemoryArea({ rithmicRelays: { connections, selected: 8766 } }),
    health: { set() {}, failed() {} },
    changed() {},
  });
  const ports = () => connection.relays().map(({ port }) => port);
  await expect.poll(ports).toEqual([8766, 8767]);
  const dialog = setupRithmicDialog(connection, { opened() {}, left() {} });
  let answer = (_: boolean) => {};
  const answered = new Promise<boolean>(resolve => (answer = resolve));
  dialog.addTrading({ draw() {}, mayLeave: () => answered });
  const leave = document.querySelector<HTMLButtonElement>('#rithmic-disconnect')!;
  leave.click();
  leave.click();
  answer(true);
  await expect.poll(ports).not.toEqual([8766, 8767]);
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(ports()).toEqual([8767]);
  connection.dispose();
});
