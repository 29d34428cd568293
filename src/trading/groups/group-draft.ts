import type { AccountKey } from '../accounts/account-key';
import { leaderRatio, validRatio } from './ratios';
import type { GroupedAccount } from './types';

/** What the trader has chosen in the open dialog. */
export interface GroupDraft {
  /** In the order in which they were ticked. */
  ticked: AccountKey[];
  leader?: AccountKey;
  /** As the fields show them; not a number while a field is invalid. */
  ratios: Map<AccountKey, number>;
}

/** Drops the accounts that are gone and keeps the leader among the ticked ones. */
export function settleDraft(
  draft: GroupDraft,
  accounts: readonly GroupedAccount[],
  chartAccount: AccountKey | undefined,
): GroupDraft {
  const listed = accounts.map(({ key }) => key);
  const ticked = draft.ticked.filter(key => listed.includes(key));
  const leader = [draft.leader, chartAccount, ...listed].find(key => key && ticked.includes(key));
  return { ...draft, ticked, leader };
}

/** An account's ratio in the dialog. */
export const draftRatio = ({ leader, ratios }: GroupDraft, key: AccountKey): number =>
  key === leader ? leaderRatio : (ratios.get(key) ?? leaderRatio);

/** Whether the draft can be armed, and what the dialog says. */
export function judgeDraft(
  draft: GroupDraft,
  listed: number,
  readiness: string,
): { ready: boolean; message: string } {
  const no = (message: string) => ({ ready: false, message });
  if (readiness) return no(readiness);
  if (!draft.ticked.every(key => validRatio(draftRatio(draft, key))))
    return no('Indique un ratio positif pour chaque compte suiveur.');
  if (listed < 2) return no('Connecte au moins deux comptes pour activer le groupe.');
  if (draft.ticked.length < 2) return no('Coche au moins deux comptes.');
  return { ready: true, message: `${draft.ticked.length} comptes cochés.` };
}
