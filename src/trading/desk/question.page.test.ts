/*
 * Runs in a real browser, because it depends on where a closing dialog puts the focus and on what
 * Enter then presses. Both kinds of dialog go through the same steps.
 */
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { askQuestion, showRiskOrderBlock } from './question';

test.each([
  ['a refusal', () => void showRiskOrderBlock('Plafond atteint.')],
  ['a question', () => void askQuestion({ title: 'Inverser ?', lines: [], yes: 'Confirmer' })],
])(
  'after the Enter that closes %s the next one sends nothing, and goes to the field that was typed in',
  async (_, show) => {
    document.body.innerHTML = '<button>Acheter 1 Market</button><input type="number">';
    const [send, field] = document.body.children as unknown as [HTMLButtonElement, HTMLInputElement];
    const sent = vi.fn(show);
    send.addEventListener('click', sent);
    await userEvent.click(send);
    await userEvent.keyboard('{Enter}');
    await vi.waitFor(() => expect(document.querySelector('dialog')).toBeNull());
    // Had the focus gone back to the order button, this Enter would click it and make two calls.
    await userEvent.keyboard('{Enter}');
    expect(sent).toHaveBeenCalledTimes(1);

    // A field isn't blurred when the dialog opens, so it gets the focus back.
    field.focus();
    show();
    await userEvent.keyboard('{Enter}');
    await vi.waitFor(() => expect(document.querySelector('dialog')).toBeNull());
    expect(document.activeElement).toBe(field);
  },
);
