import { expect, test } from 'vitest';
import { $ } from '../lookup';
import { offerPackedDialogs } from './packed-dialogs';

const pack = (markup: string) => `<script type="text/html" data-dialog>${markup}</script>`;
const ids = () => [...document.querySelectorAll('body > [id]')].map(({ id }) => id);

test('a dialog is built in its place when one of its ids is asked, the others when told, and none twice', () => {
  document.body.innerHTML = `${pack('<dialog id="a"><dialog id="inner"><h2 id="title"></h2></dialog></dialog>')}
    <p id="between"></p>${pack('<dialog id="b"><input id="field"></dialog>')}`;
  const unpackAll = offerPackedDialogs(document);
  expect([$('fie'), ids()]).toEqual([null, ['between']]);

  const field = $('field')!;
  expect(ids()).toEqual(['between', 'b']);

  unpackAll();
  expect(ids()).toEqual(['a', 'between', 'b']);
  expect([field.isConnected, $('title')!.autofocus]).toEqual([true, true]);
});
