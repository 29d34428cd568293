import { originPatterns } from '../../shell/endpoints';
import { askFor, isAllowed } from '../../shell/net/permission';
import type { FinvizSite } from './address';

const request = (sites: FinvizSite[]) => ({ origins: sites.flatMap(originPatterns) });

/** Whether the browser lets the workstation read these Finviz sites. */
export async function isFinvizAllowed(...sites: FinvizSite[]): Promise<boolean> {
  return isAllowed(request(sites), 'refused').catch(() => false);
}

/** Asks the trader to let the workstation read these Finviz sites; only a click may lead here. Fails when the browser can't ask. */
export const promptForFinviz = (...sites: FinvizSite[]): Promise<boolean> =>
  askFor(request(sites), 'refused');

/** As `promptForFinviz`, for those to whom a question that fails is a refusal. */
export const askForFinviz = (...sites: FinvizSite[]): Promise<boolean> =>
  promptForFinviz(...sites).catch(() => false);
