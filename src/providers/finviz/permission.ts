import { originPatterns } from '../../shell/endpoints';
import { host } from '../../shell/host';
import type { FinvizSite } from './address';

const request = (sites: FinvizSite[]) => ({ origins: sites.flatMap(originPatterns) });

/** Whether the browser lets the workstation read these Finviz sites. */
export async function isFinvizAllowed(...sites: FinvizSite[]): Promise<boolean> {
  return (
    (await host()
      .permissions?.contains(request(sites))
      .catch(() => false)) ?? false
  );
}

/** Asks the trader to let the workstation read these Finviz sites; only a click may lead here. */
export async function askForFinviz(...sites: FinvizSite[]): Promise<boolean> {
  return (
    (await host()
      .permissions?.request(request(sites))
      .catch(() => false)) ?? false
  );
}
