import { endpoints, originPatterns } from '../../shell/endpoints';
import { type HostPermissions, host } from '../../shell/host';
import { isAllowed } from '../../shell/net/permission';
import { readDashboardLossFloor } from './dashboard-reader';
import { isAmount } from './mll';

const dashboardPage = () => `${endpoints.zirivezDashboard.url}/dashboard/default`;

/** What the trader must grant before the dashboard is read. */
export const dashboardPermission = (): HostPermissions => ({ origins: originPatterns('zirivezDashboard') });

/** The address of an account's dashboard. */
export const dashboardAddress = (dashboardId: string) => `${dashboardPage()}?accountId=${dashboardId}`;

/** The account that a dashboard address names; nothing for any other text. */
export function dashboardAccountId(address: string): string | undefined {
  try {
    const { origin, pathname, searchParams } = new URL(address);
    const ids = searchParams.getAll('accountId');
    return origin + pathname === dashboardPage() && ids.length === 1 && /^[1-9]\d*$/.test(ids[0])
      ? ids[0]
      : undefined;
  } catch {
    return undefined;
  }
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
