/*
 * Runs the order desk with the real confirmation bar on the page's own markup, and follows an
 * order from submitDraft to its sending. Without direct sending a draft waits in the bar; with it
 * the draft leaves at once, and the answer decides whether the box stays ticked. An embedded desk
 * hands the draft to its review instead.
 */
import { expect, test, vi } from 'vitest';
import { $ } from '../../shell/lookup';
import { type ActionResult, accepted, unknown, unsent } from '../action-result';
import { createConfirmationBar } from './confirmation-bar';
import markup from './dom.html?raw';
import { createOrderDesk } from './order-desk';

function open(result: ActionResult, embedded = false) {
  // The template tags are stripped because the content of a template isn't part of the document,
  // and the lookups would miss it.
  document.body.innerHTML = `${markup.replaceAll(/<\/?template[^>]*>/g, '')}<input id="dom-zirivez-direct-orders" type="checkbox">`;
  const quiet = { discardDrafts() {}, redraw() {} };
  const bar = createConfirmationBar({ ...quiet, isReplay: () => false });
  const desk = createOrderDesk({ ...quiet, embedded, bar, isLive: () => true, hasAccount: () => true });
  // The send function is a spy that gives the chosen result, so a test can count what really left.
  const draft = { summary: 'Achat 1', send: vi.fn(async () => result), reviewEmbedded: vi.fn() };
  return { bar, desk, draft, direct: $<HTMLInputElement>('dom-zirivez-direct-orders')! };
}

test('a dismissed order never leaves, and two clicks on the confirmation send one', () => {
  const { desk, draft } = open(accepted('Demande acceptée.'));
  const confirm = $('zirivez-order-confirm')!;
  desk.submitDraft(draft);
  $('zirivez-order-dismiss')!.click();
  // The dismissal has emptied the bar, so this click finds no action.
  confirm.click();
  expect(draft.send).not.toHaveBeenCalled();
  desk.submitDraft(draft);
  confirm.click();
  confirm.click();
  expect(draft.send).toHaveBeenCalledOnce();
});

test('an order to confirm goes with the scope that it was prepared for', () => {
  const { bar, desk, draft } = open(accepted('Demande acceptée.'));
  let stands = true;
  desk.submitDraft({ ...draft, stands: () => stands });
  expect(bar.dropLapsed()).toBe(false);
  stands = false;
  // The order matters: dropLapsed runs first and hides the bar that the second entry then reads.
  expect([bar.dropLapsed(), $('zirivez-order-confirmation')!.hidden]).toEqual([true, true]);
});

// The second value tells whether the box is still ticked afterwards: an unknown outcome unticks
// it, while an order that surely never left keeps it.
test.each([
  [unknown('Résultat à vérifier.'), false],
  [unsent('Rien n’est parti.'), true],
])(
  'a direct order that was not accepted warns, and an unknown one ends direct sending (%#)',
  async (result, stays) => {
    const { desk, draft, direct } = open(result);
    direct.checked = true;
    desk.submitDraft(draft);
    // Polled, because the answer arrives only after the send promise has settled.
    await expect.poll(() => $('zirivez-trading-status')!.textContent).toBe(result.text);
    expect([$('zirivez-trading-status')!.dataset.tone, direct.checked]).toEqual(['warn', stays]);
  },
);

test('the order after an unclear answer asks to be confirmed, and says that direct sending has ended', async () => {
  const { desk, draft, direct } = open(unknown('Résultat à vérifier.'));
  const line = () => $('zirivez-trading-status')!.textContent;
  desk.submitDraft(draft);
  expect(line()).toBe('');
  direct.checked = true;
  desk.submitDraft(draft);
  await expect.poll(() => direct.checked).toBe(false);
  desk.submitDraft(draft);
  // Three drafts were submitted, but only the second was sent: the first and the third were left
  // in the bar.
  expect([draft.send.mock.calls.length, line()]).toEqual([
    1,
    expect.stringContaining('Envoi direct désactivé'),
  ]);
});

test('inside a VevozudU page nothing goes past the protected review', () => {
  const { desk, draft, direct } = open(accepted('Demande acceptée.'), true);
  direct.checked = true;
  // Neither the ticked box nor a draft that is already marked as confirmed may skip the review
  // here.
  desk.submitDraft({ ...draft, confirmed: true });
  expect(draft.reviewEmbedded).toHaveBeenCalledOnce();
  expect(draft.send).not.toHaveBeenCalled();
});
