import { failureOf } from '../../feeds/relays/relay-error';
import { messageOf } from '../../shell/net/failures';

/** What the trader must do when the connector can't install. */
export const bootstrapMessage =
  'Une mise à niveau du connecteur Windows est nécessaire. Extrais le ZIP et lance une fois Mettre-a-jour-Quorvantelis.cmd.';

/** What is said of a connector that is missing, too old, or bound to another copy of the system. */
const signs = [
  'action native non autorisée',
  'action inconnue',
  'unknown action',
  'not allowed',
  'host not found',
  'cette copie Quorvantelis est introuvable',
  'installation locale compatible',
  'dossier Quorvantelis associé est introuvable ou a changé',
  'dossier associé au connecteur ne correspond pas à la copie enregistrée',
];

/** Whether a failure means that the connector must be installed or upgraded. */
export function needsConnector(error: unknown): boolean {
  const message = messageOf(error).toLowerCase();
  return failureOf(error).setupRequired === true || signs.some(sign => message.includes(sign.toLowerCase()));
}
