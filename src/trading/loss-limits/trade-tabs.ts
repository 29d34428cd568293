import { endpoints, originPatterns } from '../../shell/endpoints';
import { host } from '../../shell/host';

/** A frozen tab never answers, and must not keep the others' figures from being read. */
const patience = 1000;

function isTradePage(address = ''): boolean {
  const trade = new URL(`${endpoints.vevozuduWeb.url}/trade`).pathname;
  return address !== '' && new URL(address).pathname.startsWith(trade);
}

/**
 * Asks every open VevozudU trade page. Gives one answer a tab, the active ones first, and nothing for a tab that gives
 * none. Fails where tabs can't be listed.
 */
export async function askTradePages(message: object): Promise<unknown[]> {
  const { tabs } = host();
  if (!tabs) throw new Error('Onglets inaccessibles.');
  const open = await tabs.query({ url: originPatterns('vevozuduWeb') });
  const pages = open
    .filter(tab => isTradePage(tab.url))
    .sort((a, b) => Number(!a.active) - Number(!b.active));
  const ask = (id: number) =>
    new Promise(answer => {
      const timer = setTimeout(answer, patience);
      tabs
        .sendMessage(id, message, { frameId: 0 })
        .then(answer, () => answer(undefined))
        .finally(() => clearTimeout(timer));
    });
  return Promise.all(pages.map(({ id }) => ask(id!)));
}
