import { alphaVantageJson } from '../../calendar-macro/alpha-vantage-client';
import { askForEodhd, eodhdCredential, isEodhdAllowed } from '../../providers/eodhd/access';
import { fetchEodhdFundamentals, missingKey } from '../../providers/eodhd/fundamentals/source';
import { mergeCompanyOverview, parseCompanyOverview } from '../../providers/fundamentals/overview';
import type { FundamentalsRecord } from '../../providers/fundamentals/record';
import {
  clearSecPublicIdentity,
  ensureSecPublicAccess,
  secContactKey,
} from '../../providers/fundamentals/sec/access';
import { createSecFundamentalSource } from '../../providers/fundamentals/sec/source';
import type { CompanySourceName } from '../../providers/fundamentals/stored-records';
import { originPatterns } from '../../shell/endpoints';
import { host } from '../../shell/host';
import { askFor, isAllowed } from '../../shell/net/permission';
import { ServiceError } from '../../shell/net/service-error';

/** What is asked of a source for one company. */
export interface CompanyRequest {
  symbol: string;
  /** What is known of the company. */
  previous?: FundamentalsRecord;
  signal: AbortSignal;
  /** The least time between two requests, in ms. */
  spacing: number;
}

/** A service that tells the figures of one company after another. */
export interface CompanySource {
  label: string;
  /** What the trader should know of it. */
  hint: string;
  /** Where the local storage area holds the time of its last request, for all windows. */
  gateKey: string;
  /** Its own pace in ms, whatever the trader chooses. */
  pace?: number;
  /** Makes sure that it may be asked; only a click may let it ask the trader for that. */
  open(ask: boolean): Promise<void>;
  read(request: CompanyRequest): Promise<FundamentalsRecord>;
  /** Another source was chosen. */
  close?(): Promise<void>;
}

/** The sources that there are. */
export type CompanySources = Partial<Record<CompanySourceName, CompanySource>>;

const refused = 'Accès fournisseur refusé. L’import CSV/JSON reste disponible.';

/** Alpha Vantage with the trader's key. */
export function createAlphaSource(
  credential: () => Promise<string | undefined>,
  received: (at: number) => void,
): CompanySource {
  return {
    label: 'Alpha Vantage',
    hint: 'Source : Alpha Vantage OVERVIEW, selon les droits du compte, ou import CSV/JSON. Relevés mémorisés ; une requête par titre fournit tous les ratios. Le quota Alpha Vantage est partagé avec les autres fonctions.',
    gateKey: 'nasdaqOverviewRateV1',
    async open(ask) {
      const wanted = { origins: originPatterns('alphaVantage') };
      const granted = await (ask ? askFor : isAllowed)(wanted, 'allowed');
      if (!granted)
        throw new ServiceError(
          'rights',
          ask ? refused : 'Autorise Alpha Vantage avec le bouton Charger, ou utilise l’import CSV/JSON.',
        );
      if (!(await credential()))
        throw new ServiceError(
          'rights',
          'Configure ta clé Alpha Vantage dans « Calendrier des résultats », ou choisis la source publique SEC.',
        );
    },
    async read({ symbol, previous, signal, spacing }) {
      const answer = await alphaVantageJson(
        { function: 'OVERVIEW', symbol },
        { credential, signal, timeout: 15_000, spacingMs: spacing },
      );
      const record = mergeCompanyOverview(previous, parseCompanyOverview(answer, symbol));
      received(record.fetchedAt);
      return record;
    },
  };
}

/** EODHD with the key of API Data. */
export const eodhdSource: CompanySource = {
  label: 'EODHD Fundamentals',
  hint: 'Source : EODHD Fundamentals v1.1. Clé enregistrée dans API Data → EODHD. P/E, EPS TTM, capitalisation, marges, croissance, dividendes et secteurs selon les champs reçus. Cache distinct de 24 h ; droits Fundamentals requis. Une requête fondamentale consomme 10 unités du quota EODHD.',
  gateKey: 'nasdaqEodhdRateV1',
  async open(ask) {
    if (!(await (ask ? askForEodhd() : isEodhdAllowed())))
      throw new ServiceError('rights', ask ? refused : 'Autorise EODHD avec le bouton Charger.');
    if (!(await eodhdCredential())) throw missingKey();
  },
  async read({ symbol, previous, signal }) {
    const token = await eodhdCredential();
    return mergeCompanyOverview(previous, await fetchEodhdFundamentals(symbol, { token, signal }));
  },
};

/** The SEC's public data, which ask for the trader's contact in place of a key. */
export function createSecSource(contact: () => string): CompanySource {
  const source = createSecFundamentalSource();
  let userAgent = '';
  return {
    label: 'SEC EDGAR · source publique',
    hint: 'Source publique gratuite : SEC EDGAR, sans clé API. Comptes publiés ; certains émetteurs ou champs ne sont pas couverts. P/E, capitalisation et estimations ne sont pas inventés. Cache SEC distinct d’Alpha Vantage.',
    gateKey: 'nasdaqSecRateV1',
    pace: 1000,
    async open(ask) {
      userAgent = await ensureSecPublicAccess(contact(), { ask });
      if (ask) await host().storage.local.set({ [secContactKey]: { email: contact().trim() } });
    },
    read: ({ symbol, signal }) => source.fetch(symbol, { signal, userAgent }),
    close: clearSecPublicIdentity,
  };
}
