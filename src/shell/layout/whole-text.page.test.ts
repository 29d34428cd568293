import { expect, test } from 'vitest';
import { showWholeTexts } from './whole-text';

test('a button that greys itself at a tap tells its tooltip at the next one only', async () => {
  showWholeTexts(document);
  document.body.innerHTML = '<button type="button" title="Fermer la position">×</button>';
  const button = document.querySelector('button')!;
  button.addEventListener('click', () => {
    button.disabled = true;
  });
  const touch = (type: string) =>
    button.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerType: 'touch' }));
  const told = () => document.querySelector('.whole-text')?.textContent;

  touch('pointerup');
  touch('click');
  expect(button.disabled).toBe(true);
  expect(told()).toBeUndefined();
  touch('pointerup');
  await expect.poll(told).toBe('Fermer la position');
});

test('a text comes home without what was told of it in a window that has closed', async () => {
  const own = window.open('', '', 'popup')!;
  showWholeTexts(own.document);
  const position = 'Long 2 @ 21 836,25';
  own.document.body.innerHTML = `<p style="width: 4px; overflow: hidden">${position}</p>`;
  const text = own.document.querySelector('p')!;
  text.dispatchEvent(new PointerEvent('pointerover', { bubbles: true, pointerType: 'mouse' }));
  text.click();
  const note = own.document.querySelector('.whole-text')!;
  expect([text.title, note.textContent]).toEqual([position, position]);
  own.addEventListener('pagehide', () => document.body.replaceChildren(text));
  own.close();
  await expect.poll(() => [text.ownerDocument === document, text.title]).toEqual([true, '']);
  // What still watched the text would keep the closed page in memory.
  expect(note.isConnected).toBe(false);
});
