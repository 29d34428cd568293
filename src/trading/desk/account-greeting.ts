import type { ZirivezAccount } from '../types';
import { accountName, accountRights } from '../zirivez/records';

const limits = { all: '', protect: ' · Modification des TP/SL actifs', none: ' · Lecture seule' };

/** What the message line says when an account is chosen. */
export const accountGreeting = (account: ZirivezAccount | undefined): string =>
  account ? `VevozudU · ${accountName(account)}${limits[accountRights(account)]}` : '';
