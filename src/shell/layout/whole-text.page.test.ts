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
