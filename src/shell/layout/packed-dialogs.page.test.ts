import { expect, test } from 'vitest';
import { $ } from '../lookup';
import { frameDialog, showQuietly } from './dialog-frame';
import { offerPackedDialogs } from './packed-dialogs';

const pack = (markup: string) => `<script type="text/html" data-dialog>${markup}</script>`;
const ids = () => [...document.querySelectorAll('body > [id]')].map(({ id }) => id);

test('a dialog is built when one of its ids is asked, and comes to its place when it opens', () => {
  document.body.innerHTML = `${pack('<dialog id="a"><dialog id="inner"><h2 id="title"></h2></dialog></dialog>')}
    <p id="between"></p>${pack('<dialog id="b"><form method="dialog"><input id="field"></form></dialog>')}`;
  offerPackedDialogs(document);
  expect($('fie')).toBeNull();
  expect($('title')!.autofocus).toBe(true);

  const field = $<HTMLInputElement>('field')!;
  field.value = 'typed';
  expect([$('field'), field.isConnected, ids()]).toEqual([field, false, ['between']]);

  const dialog = $<HTMLDialogElement>('b')!;
  dialog.insertAdjacentHTML('beforeend', '<p id="added"></p>');
  expect($('added')).not.toBeNull();
  dialog.showModal();
  expect([dialog.matches(':modal'), $('field'), ids()]).toEqual([true, field, ['between', 'b']]);
  dialog.close();
  dialog.show();
  expect([dialog.open, field.value]).toEqual([true, 'typed']);
});

test('a copy that stands beside a waiting dialog opens like it', () => {
  document.body.innerHTML = pack('<dialog id="a"></dialog>');
  offerPackedDialogs(document);
  const copy = $('a')!.cloneNode() as HTMLDialogElement;
  copy.id = 'copy';
  $('a')!.after(copy);
  frameDialog(copy);
  showQuietly(copy);
  expect([copy.open, ids()]).toEqual([true, ['a', 'copy']]);
});
