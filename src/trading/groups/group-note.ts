import { paintAttribute, paintHidden, paintText } from '../../shell/paint';

/** Says beside a pair of buttons to which accounts a click sends without a question, whatever "Envoi direct" says. */
export function paintGroupNote(note: HTMLElement, accounts: readonly string[]): void {
  const { length } = accounts;
  paintText(note, length ? `${length} comptes · direct` : '');
  paintAttribute(note, 'title', length ? `Un clic envoie sans confirmation à : ${accounts.join(', ')}` : '');
  paintHidden(note, !length);
}
