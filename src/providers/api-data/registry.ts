/*
 * Describes the outside data providers in one frozen list that the dialog, its cards and the
 * connection test work from. Each record is built by `provider`, which turns service names into
 * the origins that the browser is asked for and gives the provider a single key field unless told
 * otherwise. Providers with a window of their own get no fields, so there is nothing to type or
 * save for them here. The order of the list counts: it is the order of the cards, and the dialog
 * starts on the first entry.
 */
import { originPatterns, type ServiceName } from '../../shell/endpoints';

/** The providers of the "API Data" dialog. */
export type ProviderId =
  | 'alphaVantage'
  | 'fxMacroData'
  | 'benzingaIbkr'
  | 'dowJonesIbkr'
  | 'benzingaDirect'
  | 'eodhd'
  | 'finviz'
  | 'finnhub'
  | 'eulerpool'
  | 'fmp'
  | 'quantconnect'
  | 'nasdaqDataLink';

/** One value that a provider asks the trader for. */
export interface CredentialField {
  /**
   * Name under which the value is saved, typed and handed to the test, such as `apiKey` or
   * `userId`. It must be unique within a provider, and changing it would leave values that are
   * already saved without a field.
   */
  key: string;
  label: string;
  /** A secret is typed masked and never shown again. */
  type: 'password' | 'text';
  /**
   * More words on what to enter, for a field whose label doesn't say enough.
   */
  help?: string;
}

/** What the dialog knows of a provider. */
export interface ProviderRecord {
  /**
   * Saved values, typed text and test outcomes are all filed under this id. Renaming one would cut
   * the provider off from the credentials that the trader has already saved.
   */
  readonly id: ProviderId;
  /**
   * Shown on the card.
   */
  readonly name: string;
  readonly description: string;
  readonly docsUrl: string;
  /** What the browser is asked for before a test. */
  readonly origins: readonly string[];
  /** The values kept by the dialog; none for a provider with a window of its own. */
  readonly fields: readonly CredentialField[];
  /** The provider keeps its key in a window of its own, which the dialog opens. */
  readonly existing?: boolean;
  /** The key serves market data: more buttons lead to them. */
  readonly marketData?: boolean;
  /** Text of the button to the provider's own window, and what stands above it. */
  readonly connectionLabel?: string;
  /**
   * Explains what the other window needs, for instance which subscription, and whether a separate
   * key is asked for.
   */
  readonly connectionNote?: string;
}

/**
 * One object shared by the providers that ask for a single key, so a change here reaches all of
 * them. As it is of type 'password', its value is masked in test messages too.
 */
const apiKeyField: CredentialField = { key: 'apiKey', label: 'Clé API', type: 'password' };
/**
 * Both connections through IBKR point to this page.
 */
const brokerNewsDocs = 'https://interactivebrokers.github.io/tws-api/news.html';

/**
 * Builds a record from its plain parts. Whatever stands in `extra` is spread last and wins over
 * the derived values: QuantConnect passes its own `fields` and so asks for a user id and a token
 * in place of the usual key. The freeze covers the record itself, not the arrays in it, which are
 * protected by their readonly types alone.
 */
function provider(
  id: ProviderId,
  name: string,
  description: string,
  docsUrl: string,
  services: ServiceName[],
  extra: Partial<ProviderRecord> = {},
): ProviderRecord {
  // Joins the patterns of all services into one flat list: Finviz names two services and gets the
  // origins of both, while the connections through IBKR name none and get an empty list. `flatMap`
  // also passes the index, so a second parameter added to `originPatterns` would receive it.
  const origins = services.flatMap(originPatterns);
  // An empty list also makes the dialog's check for completeness pass, since `every` is true where
  // there is nothing to check.
  const fields = extra.existing ? [] : [apiKeyField];
  return Object.freeze({ id, name, description, docsUrl, origins, fields, ...extra });
}

/** Every provider of outside data, in the order of the dialog's cards. */
export const zurAzirProviders: readonly ProviderRecord[] = Object.freeze([
  provider(
    'alphaVantage',
    'Alpha Vantage',
    'Fondamentaux et calendriers déjà reliés à Quorvantelis. Les droits et délais dépendent de la fonction et de l’abonnement.',
    'https://www.alphavantage.co/documentation/',
    ['alphaVantage'],
    { existing: true },
  ),
  provider(
    'fxMacroData',
    'FXMacroData',
    'Source prioritaire du calendrier et des publications macro. Flux SSE et communiqués officiels selon les droits ; FRED et Alpha Vantage restent disponibles.',
    'https://fxmacrodata.com/documentation/',
    ['fxMacroData'],
    { existing: true },
  ),
  provider(
    'benzingaIbkr',
    'Benzinga via IBKR',
    'News Benzinga BZ via le relais TWS / IB Gateway déjà connecté. Vérification des droits API et réception directe ; manchettes reprises dans News, Calendrier et le Journal.',
    brokerNewsDocs,
    [],
    {
      existing: true,
      connectionLabel: 'Ouvrir Benzinga via IBKR',
      connectionNote:
        'Utilise Comptes IBKR ; aucune clé Benzinga séparée. Abonnement Benzinga Breaking News API requis pour cet identifiant TWS. Le contrôle ne souscrit aucun abonnement.',
    },
  ),
  provider(
    'dowJonesIbkr',
    'Dow Jones Institutional via IBKR',
    'Fil Dow Jones exposé par la session TWS / IB Gateway. Détection distincte des newsletters DJNL, vérification de la réception et nouvelles dans le Journal et le graphique.',
    brokerNewsDocs,
    [],
    {
      existing: true,
      connectionLabel: 'Ouvrir Dow Jones + Benzinga via IBKR',
      connectionNote:
        'Réutilise Comptes IBKR. Le code du fil complet doit être annoncé par TWS ; DJNL seul ne confirme pas l’accès Institutional. Aucun Bearer token Dow Jones séparé pour cette connexion IBKR.',
    },
  ),
  provider(
    'benzingaDirect',
    'Benzinga API directe',
    'Flux WebSocket News avec ta clé Benzinga, indépendant des droits TWS. Manchettes horodatées reprises dans News, Calendrier et les repères du graphique.',
    'https://docs.benzinga.com/ws-reference/overview',
    ['benzinga'],
    {
      existing: true,
      connectionLabel: 'Ouvrir l’API directe Benzinga',
      connectionNote:
        'Clé saisie dans un champ masqué ; conservation en session, mémorisation sur cet appareil facultative. Les droits WebSocket sont vérifiés à la connexion.',
    },
  ),
  provider(
    'eodhd',
    'EODHD',
    'Nouvelles financières et sentiment des articles, sentiment quotidien pondéré Nasdaq-100, publications économiques et fondamentaux. Options sur les titres du Nasdaq-100 en données EOD. Enregistre la clé puis ouvre les données souhaitées ; chaque fonction dépend des droits de ton abonnement.',
    'https://eodhd.com/financial-apis/stock-market-financial-news-api',
    ['eodhd'],
    { marketData: true },
  ),
  provider(
    'finviz',
    'Finviz Elite',
    'Ratios du Screener, événements des entreprises du Nasdaq-100 et manchettes Finviz.',
    'https://elite.finviz.com/api_explanation',
    ['finvizElite', 'finviz'],
    {
      existing: true,
      connectionLabel: 'Configurer Finviz Elite',
      connectionNote: 'Colle ton jeton API ou le lien API du Screener dans la fenêtre Finviz Elite.',
    },
  ),
  provider(
    'finnhub',
    'Finnhub',
    'Configuration et test d’un profil américain. Les fondamentaux, nouvelles et données économiques ont des droits distincts selon l’offre.',
    'https://finnhub.io/docs/api/company-profile2',
    ['finnhub'],
  ),
  provider(
    'eulerpool',
    'Eulerpool',
    'Configuration et test d’un profil d’entreprise. Aucun droit à toutes les données ni à un flux temps réel n’est présumé.',
    'https://api.eulerpool.com/docs/authentication',
    ['eulerpool'],
  ),
  provider(
    'fmp',
    'Financial Modeling Prep (FMP)',
    'Configuration et test du profil AAPL. Les calendriers, fondamentaux et nouvelles ont leurs propres accès et cycles de mise à jour.',
    'https://financialmodelingprep.com/developer/docs',
    ['financialModelingPrep'],
  ),
  provider(
    'quantconnect',
    'QuantConnect',
    'Authentification à l’API de recherche et de backtests cloud. Une connexion ne donne pas automatiquement une licence sur les données ni un fil de nouvelles.',
    'https://www.quantconnect.com/docs/v2/cloud-platform/api-reference/authentication',
    ['quantConnect'],
    {
      fields: [
        {
          key: 'userId',
          label: 'Identifiant utilisateur QuantConnect',
          type: 'text',
          help: 'Identifiant numérique du compte QuantConnect.',
        },
        { key: 'token', label: 'Token API QuantConnect', type: 'password' },
      ],
    },
  ),
  provider(
    'nasdaqDataLink',
    'Nasdaq Data Link (Quandl)',
    'Configuration et test de l’échantillon gratuit SHARADAR SF2. Les autres bases et données temps réel nécessitent leurs propres droits.',
    'https://data.nasdaq.com/databases/SF2',
    ['nasdaqDataLink'],
  ),
]);
