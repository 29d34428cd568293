import { createFxMacroKey } from '../../src/calendar-macro/fxmacro/key/key';
import { globexBounds } from '../../src/market-time/time/clock';
import { createBenzingaKeyStore } from '../../src/news/sources/benzinga/key';
import type { ProviderId } from '../../src/providers/api-data/registry';
import { createSavedCredentials } from '../../src/providers/api-data/saved-credentials';
import { createAlphaVantageKey } from '../../src/providers/earnings/alpha-vantage-key';
import type { ExtensionHost } from '../../src/shell/host';
import { startingAccounts } from '../vevozudu/accounts';
import { demoRithmicLogin } from './rithmic-login';

type Storage = ExtensionHost['storage'];

/** A key that a simulated provider takes. */
export interface DemoKey {
  provider: string;
  key: string;
  /** It opens the relay of a broker. */
  opensRelay?: boolean;
  /** Runs in the page: puts the key where the workstation keeps one that the trader has entered. */
  install(storage: Storage, key: string): Promise<unknown>;
}

const inApiData =
  (id: ProviderId, field = 'apiKey', more = {}): DemoKey['install'] =>
  ({ local }, key) =>
    createSavedCredentials(local).save(id, { ...more, [field]: key });

/** The keys that are set from the start and listed at `/desk`. */
export const demoKeys: readonly DemoKey[] = [
  {
    provider: 'Finviz Elite',
    key: 'demo-finviz-elite',
    install: ({ session }, key) => session.set({ finvizScreenerAccessV1: key }),
  },
  {
    provider: 'Alpha Vantage',
    key: 'DEMOALPHAVANTAGE',
    install: (_, apiKey) => createAlphaVantageKey(() => {}).save({ apiKey, fetchedAt: 0 }),
  },
  {
    provider: 'FXMacroData',
    key: 'demo-fxmacrodata',
    install: ({ local }, key) => createFxMacroKey(local, () => {}).take(key, true),
  },
  {
    provider: 'Benzinga (connects by itself)',
    key: 'demo-benzinga-news',
    install: (storage, key) => createBenzingaKeyStore(storage).save(key, true),
  },
  { provider: 'AP and AFP (to type in)', key: 'demo-agency', install: async () => {} },
  {
    provider:
      'Dow Jones (to type in; title attributes.title, date attributes.publication_date, link attributes.link)',
    key: 'demo-dow-jones-token',
    install: async () => {},
  },
  { provider: 'EODHD', key: 'demo-eodhd', install: inApiData('eodhd') },
  { provider: 'Finnhub', key: 'demo-finnhub', install: inApiData('finnhub') },
  { provider: 'Eulerpool', key: 'demo-eulerpool', install: inApiData('eulerpool') },
  { provider: 'Financial Modeling Prep', key: 'demo-fmp', install: inApiData('fmp') },
  {
    provider: 'QuantConnect (user 4101)',
    key: 'demo-quantconnect',
    install: inApiData('quantconnect', 'token', { userId: '4101' }),
  },
  { provider: 'Nasdaq Data Link', key: 'demo-datalink', install: inApiData('nasdaqDataLink') },
  {
    provider: 'IBKR (TWS mode; connects by itself)',
    key: 'paper',
    opensRelay: true,
    install: ({ local }, mode) =>
      local.set({ ibkrAutomaticConnection: { enabled: true, mode, orders: true } }),
  },
  {
    provider: 'Rithmic (user name; connects by itself)',
    key: demoRithmicLogin.username,
    opensRelay: true,
    install: ({ local }) => local.set({ rithmicAutomaticConnection: { enabled: true, ...demoRithmicLogin } }),
  },
  {
    provider: 'VevozudU (account whose MLL is typed in for the day)',
    key: 'PRACTICE-4102',
    install({ local }, name) {
      const { id, mll: value } = startingAccounts.find(account => account.name === name)!;
      return local.set({
        [`zirivezEnteredMll:${id}`]: { name, value, session: globexBounds(Date.now()).start },
      });
    },
  },
];

/** Which demo keys are set from the start: all, none, or only those that open the relays of the brokers. */
export type ChosenKeys = boolean | 'relays';

/** Sets the chosen demo keys in the page that calls it. */
export async function installDemoKeys(storage: Storage, chosen: ChosenKeys): Promise<void> {
  const wanted = demoKeys.filter(({ opensRelay }) => (chosen === 'relays' ? opensRelay : chosen));
  await Promise.all(wanted.map(({ key, install }) => install(storage, key)));
}
