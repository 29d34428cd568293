import { extensionAddresses } from './addresses';
import { packExtension } from './pack';
import { extensionIdOf, installConnector } from './profile';

/** Packs the extension beside the pages, with a browser profile that knows the connector. Gives the words for the console. */
export async function offerExtension(pages: string, deskUrl: string): Promise<string> {
  const [folder, profile] = [`${pages}-extension`, `${pages}-profile`];
  const port = Number(new URL(deskUrl).port);
  await packExtension(pages, folder, port);
  await installConnector(profile, await extensionIdOf(folder), deskUrl);
  const { vevozuduWeb, zirivezDashboard } = extensionAddresses(port);
  return `As a browser extension, whose toolbar button opens the panel:
  chromium --user-data-dir="${profile}" --load-extension="${folder}"
A browser that ignores the second option loads that folder at chrome://extensions ("Load unpacked").
The broker's pages that it reads: ${vevozuduWeb}/trade
  and ${zirivezDashboard}/dashboard/default?accountId=4101
`;
}
