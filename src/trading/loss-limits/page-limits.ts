import { host } from '../../shell/host';
import { fieldsOf } from '../../shell/values/records';
import type { ZirivezAccount } from '../types';
import { dashboardLossFloor } from './dashboard';
import { isAmount } from './mll';
import { askTradePages } from './trade-tabs';
import type { MissingReason, PageLimits } from './types';

/** What the answers of the trade pages come to: of each figure the first, and why one may be missing. */
export function mergeAnswers(given: readonly unknown[]): PageLimits {
  if (!given.length) return { reason: 'tab' };
  const answers = given.map(fieldsOf);
  const figures = (['dmll', 'mll', 'dll'] as const).flatMap(field => {
    const value = answers.map(answer => answer[field]).find(isAmount);
    return value === undefined ? [] : [[field, value]];
  });
  if (figures.length) return { snapshot: Object.fromEntries(figures), reason: 'hidden' };
  const told = (['hidden', 'ambiguous', 'account'] as const).find(reason =>
    answers.some(answer => answer.reason === reason),
  );
  return { reason: told ?? 'access' };
}

/** Reads an account's limits from the trade pages and from its linked dashboard. */
export async function readPageLimits(
  account: ZirivezAccount,
  accounts: readonly ZirivezAccount[],
  dashboardId: string | undefined,
): Promise<PageLimits> {
  const accountNames = accounts.map(({ name }) => name);
  const [answers, floor] = await Promise.all([
    askTradePages({
      type: 'zirivez-read-dmll',
      accountId: account.id,
      accountName: account.name,
      accountNames,
    }).catch(() => undefined),
    dashboardId === undefined ? undefined : dashboardLossFloor(dashboardId).catch(() => undefined),
  ]);
  if (!answers) return { reason: 'access' };
  const { snapshot, reason } = mergeAnswers(answers);
  if (floor?.mll !== undefined) return { snapshot: { ...snapshot, dashboardMll: floor.mll }, reason };
  if (dashboardId === undefined || isAmount(snapshot?.mll) || isAmount(snapshot?.dmll))
    return { snapshot, reason };
  return { snapshot, reason: floor?.matched ? 'dashboard-floor' : 'dashboard-tab' };
}

/** What the trader can do to get the missing MLL. */
export function missingHint(reason: MissingReason | undefined, accountName: string | undefined): string {
  // On the phone there is no tab that he could open or refresh.
  if (!host().tabs) return 'Utilise Saisir le MLL pour indiquer le seuil ou la marge.';
  if (!reason) return 'Recherche du compte dans VevozudU…';
  return {
    'dashboard-floor': 'Seuil de liquidation introuvable dans le tableau de bord lié. Utilise Saisir le MLL.',
    'dashboard-tab': 'Ouvre le tableau de bord Zirivez lié à ce compte.',
    tab: 'Ouvre VevozudU / Trade et autorise l’accès de l’extension au site.',
    access: 'Actualise l’onglet VevozudU après la mise à jour de l’extension.',
    account: `Sélectionne ${accountName} dans le sélecteur de compte de VevozudU.`,
    ambiguous: 'Plusieurs valeurs détectées dans VevozudU. Garde un seul carnet de compte visible.',
    hidden: 'Affiche le seuil MLL dans l’en-tête de VevozudU pour ce compte.',
  }[reason];
}
