import { type ActionResult, unsent } from '../action-result';

type Send = () => Promise<ActionResult>;

/** What became of an order that the embedded page reviews first. `open` tells whether the review came up. */
export function afterReview(
  send: Send,
  open: (execute: Send, ended: () => void) => Promise<boolean>,
): Promise<ActionResult> {
  return new Promise((resolve, reject) => {
    let sent: Promise<ActionResult> | undefined;
    const ended = () => resolve(sent ?? unsent('Ordre non confirmé : rien n’a été envoyé.'));
    open(() => (sent = send()), ended).then(isOpen => isOpen || ended(), reject);
  });
}
