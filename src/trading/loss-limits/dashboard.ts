import { endpoints, originPatterns } from '../../shell/endpoints';
import { type HostPermissions, host } from '../../shell/host';
import { parseAddress } from '../../shell/net/parse-address';
import { isAllowed } from '../../shell/net/permission';
import { isAmount } from './mll';

/**
 * The one liquidation threshold that the dashboard of this account shows. The browser sends the function's text into
 * that tab: it may use nothing outside itself.
 */
export function readDashboardLossFloor(expectedId: string, page: string): number | undefined {
  const ids = new URLSearchParams(location.search).getAll('accountId');
  if (location.origin + location.pathname !== page || ids.length !== 1 || ids[0] !== expectedId)
    return undefined;

  const labels = [
    '(?:(?:account|max(?:imum)? loss(?: limit)?) )?liquidation (?:balance|value|threshold|level)',
    'minimum (?:allowed )?account balance',
    'max(?:imum)? loss limit (?:balance|threshold)',
    '(?:solde|seuil|valeur) de liquidation',
  ];
  const label = new RegExp(`^(?:${labels.join('|')})\\b\\s*:?\\s*`, 'i');
  const amount =
    /^([-\u2212]?\s*\$\s*[-\u2212]?\s*(?:\d{1,3}(?:[, \u00a0\u202f]\d{3})+|\d+)(?:\.\d\d?)?)\s*(?:USD?)?$/i;

  const found = new Set<number>();
  for (const element of document.querySelectorAll<HTMLElement>(
    'dd,dt,th,td,p,label,span,strong,div,h2,h3,h4',
  )) {
    const own = element.textContent?.trim() ?? '';
    if (own.length > 100 || !label.test(own)) continue;
    if (!element.getClientRects().length || getComputedStyle(element).visibility !== 'visible') continue;
    let holder: HTMLElement | null = element;
    for (let level = 0; holder && level < 4; level++, holder = holder.parentElement) {
      // biome-ignore lint/performance/useDomNodeTextContent: only what the page shows counts
      const text = holder.innerText.trim();
      if (text.length > 140 || !label.test(text)) break;
      const figure = amount.exec(text.replace(label, ''))?.[1];
      if (!figure) continue;
      const value = Number(figure.replace(/[\s,$]/g, '').replace('\u2212', '-'));
      if (Number.isFinite(value)) found.add(value);
      break;
    }
  }
  return found.size === 1 ? [...found][0] : undefined;
}

const dashboardPage = () => `${endpoints.zirivezDashboard.url}/dashboard/default`;

/** What the trader must grant before the dashboard is read. */
export const dashboardPermission = (): HostPermissions => ({ origins: originPatterns('zirivezDashboard') });

/** The address of an account's dashboard. */
export const dashboardAddress = (dashboardId: string) => `${dashboardPage()}?accountId=${dashboardId}`;

/** The account that a dashboard address names; nothing for any other text. */
export function dashboardAccountId(address: string): string | undefined {
  const page = parseAddress(address);
  if (!page || page.origin + page.pathname !== dashboardPage()) return undefined;
  const ids = page.searchParams.getAll('accountId');
  return ids.length === 1 && /^[1-9]\d*$/.test(ids[0]) ? ids[0] : undefined;
}

/** Whether a tab shows an account's dashboard, and the threshold on which all such tabs agree. */
export async function dashboardLossFloor(dashboardId: string): Promise<{ matched: boolean; mll?: number }> {
  const { tabs, scripting } = host();
  if (!tabs || !scripting || !(await isAllowed(dashboardPermission(), 'refused'))) return { matched: false };
  const open = await tabs.query({ url: originPatterns('zirivezDashboard') });
  const matching = open.filter(({ url = '' }) => dashboardAccountId(url) === dashboardId);
  const read = (tabId: number) =>
    scripting
      .executeScript({
        target: { tabId },
        func: readDashboardLossFloor,
        args: [dashboardId, dashboardPage()],
      })
      .then(([frame]) => frame?.result)
      .catch(() => undefined);
  const values = new Set((await Promise.all(matching.map(({ id }) => read(id!)))).filter(isAmount));
  return { matched: matching.length > 0, mll: values.size === 1 ? [...values][0] : undefined };
}
