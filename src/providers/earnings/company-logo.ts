import { endpoints } from '../../shell/endpoints';

/** Where the heaviest companies are on the web: their sites have an icon when the logo service has none. */
const companySites: Readonly<Record<string, string>> = {
  AAPL: 'apple.com',
  MSFT: 'microsoft.com',
  NVDA: 'nvidia.com',
  AMZN: 'amazon.com',
  TSLA: 'tesla.com',
  META: 'meta.com',
  GOOGL: 'google.com',
  GOOG: 'google.com',
  AMD: 'amd.com',
  AVGO: 'broadcom.com',
  NFLX: 'netflix.com',
  COST: 'costco.com',
  PLTR: 'palantir.com',
  INTC: 'intel.com',
  QCOM: 'qualcomm.com',
  MU: 'micron.com',
  AMAT: 'appliedmaterials.com',
  CSCO: 'cisco.com',
  ADBE: 'adobe.com',
  ARM: 'arm.com',
  PEP: 'pepsico.com',
  MSTR: 'strategy.com',
  ASML: 'asml.com',
  AMGN: 'amgen.com',
  GILD: 'gilead.com',
};

/** A company's logo; it shows itself, in place of `ticker`, once it is loaded. */
export function companyLogo(page: Document, symbol: string, ticker: HTMLElement): HTMLImageElement {
  const logo = page.createElement('img');
  logo.alt = '';
  logo.referrerPolicy = 'no-referrer';
  logo.hidden = true;
  logo.addEventListener('load', () => {
    logo.hidden = false;
    ticker.hidden = true;
  });
  const site = companySites[symbol];
  logo.addEventListener(
    'error',
    () => {
      if (site) logo.src = `${endpoints.google.url}/s2/favicons?domain=${site}&sz=32`;
    },
    { once: true },
  );
  logo.src = `${endpoints.companyLogos.url}/symbol/${encodeURIComponent(symbol)}.png`;
  return logo;
}
