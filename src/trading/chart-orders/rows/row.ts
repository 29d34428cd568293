/*
 * Builds the controls of one order line once and repaints them in place with each call of `show`.
 * The level shown last is shared state: the listeners read it when they fire, so they act on the
 * current order and not on the first. Where several orders stand on a line, the list decides whose
 * cancel and drag the row offers.
 */
import { paint, paintAttribute, paintHidden, paintText } from '../../../shell/paint';
import type { LineDrag, LineMembers, OrderLevel } from '../types';
import { lineEstimate } from './exit-estimate';

/** Starts the drag of a line from its grip. */
export type GripPress = (event: PointerEvent, grip: HTMLElement, drag: LineDrag) => void;

function make<Name extends keyof HTMLElementTagNameMap>(name: Name, className: string) {
  return Object.assign(document.createElement(name), { className });
}

/** Lists the members anew when they have changed; a choice stays while its order does. */
function listMembers(picker: HTMLSelectElement, { label, placeholder, choices }: LineMembers): void {
  paintAttribute(picker, 'aria-label', label);
  const ids = choices.map(({ id }) => id).join();
  if (picker.dataset.members === ids) return;
  picker.dataset.members = ids;
  // Read before the options are replaced, since that resets the list's value.
  const chosen = picker.value;
  picker.replaceChildren(new Option(placeholder, ''), ...choices.map(({ id, text }) => new Option(text, id)));
  // If the chosen order is gone, the list falls back to its placeholder, so that the next cancel
  // can't hit a neighbour.
  picker.value = choices.some(({ id }) => id === chosen) ? chosen : '';
}

function paintBadge(badge: HTMLElement, { contracts }: OrderLevel): void {
  const { count = 0, prefix, remaining } = contracts ?? {};
  // A level without contracts counts as 0 and hides its badge, as does a fraction such as 1.5.
  paintHidden(badge, !(Number.isInteger(count) && count > 0));
  const plural = count > 1 ? 's' : '';
  paintText(badge, `${prefix ? `${prefix} · ` : ''}${count} ct`);
  paintAttribute(
    badge,
    'title',
    `${count} contrat${plural} ${remaining ? `restant${plural}` : 'sur cette ligne'}`,
  );
}

/** The controls beside one line. Their nodes stay: they may hold the pointer or the focus. */
export function createOrderRow(first: OrderLevel, pressGrip: GripPress) {
  const element = make('div', 'order-line-row');
  const picker = make('select', 'order-line-members');
  const cancel = make('button', 'order-line-cancel');
  const grip = make('span', 'order-line-grip');
  const badge = make('span', 'order-line-quantity');
  const estimate = make('span', 'order-line-estimate');
  element.dataset.line = first.id;
  picker.title = 'Choisis le numéro d’ordre pour le déplacer ou l’annuler.';
  cancel.type = 'button';
  grip.textContent = '↕';
  element.append(picker, cancel, grip, badge, estimate);

  let level = first;
  const member = () => level.members?.choices.find(({ id }) => id === picker.value);
  // While no member is picked, the level's own cancel and drag count.
  const actions = () => member() ?? level;

  function show(shown: OrderLevel): void {
    level = shown;
    paintHidden(picker, !level.members);
    // Has to come before `actions()`, which reads the picked member from the list.
    if (level.members) listMembers(picker, level.members);
    const { cancel: button, drag } = actions();
    paintHidden(cancel, !button);
    paintText(cancel, button?.text ?? '');
    paintAttribute(cancel, 'title', button?.title ?? '');
    paintAttribute(cancel, 'aria-label', button?.title ?? '');
    cancel.toggleAttribute('disabled', !button?.enabled);
    paintHidden(grip, !drag);
    paintAttribute(grip, 'title', `Glisser pour déplacer ${member()?.text ?? level.label}`);
    paintBadge(badge, level);
    const result = lineEstimate(level);
    paintHidden(estimate, !result);
    paint(estimate, result?.text ?? '', `order-line-estimate ${result?.tone ?? ''}`);
    paintAttribute(estimate, 'title', result?.title ?? '');
  }

  // The level is the same, but the cancel button and the grip must now fit the picked member.
  picker.addEventListener('change', () => show(level));
  cancel.addEventListener('click', event => {
    // With several orders and none picked, the click cancels nothing and leads to the list
    // instead.
    if (!level.members || member()) return actions().cancel?.run(event);
    picker.focus();
    try {
      picker.showPicker();
    } catch {
      // The browser may refuse to open the list; the focus shows where to choose.
    }
  });
  grip.addEventListener('pointerdown', event => {
    // The drag is made only at the press, from the level as it is then; a second finger or another
    // mouse button starts none.
    const drag = event.isPrimary && event.button === 0 && actions().drag?.();
    if (drag) pressGrip(event, grip, drag);
  });
  return { element, show };
}
