import type { ZirivezAccount } from '../types';
import { accountName, accountRights } from '../zirivez/records';

const rightsNotes = { all: '', protect: ' · Modification des TP/SL actifs', none: ' · Lecture seule' };

/** What can't be done on an account, to follow its name. */
export const rightsNote = (account: ZirivezAccount): string => rightsNotes[accountRights(account)];

/** What the message line says when an account is chosen. */
export const accountGreeting = (account: ZirivezAccount | undefined): string =>
  account ? `VevozudU · ${accountName(account)}${rightsNote(account)}` : '';
