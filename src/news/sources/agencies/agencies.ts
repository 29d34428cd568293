/*
 * Holds the fixed facts of the two agency services and decides which addresses may receive an
 * agency's secret. An address typed by the user, read from storage or named by AP as its next page
 * passes the same check before a request uses it.
 */
import { parseAddress } from '../../../shell/net/parse-address';
import { pathAtService } from '../keyed-access';

/** The two press agencies, by their code. */
export const agencies = {
  AP: {
    service: 'ap',
    provider: 'Associated Press (AP)',
    headers: (secret: string) => ({ 'x-api-key': secret }),
    firstPath: '/media/v/content/feed?in_my_plan=true&page_size=50',
    paths: /^\/media\/v(\d+\.\d+)?\/content\/(feed|search)$/,
    timeout: 22_000,
    secretName: 'la clé API',
  },
  AFP: {
    service: 'afp',
    provider: 'AFP',
    headers: (secret: string) => ({ Authorization: `Bearer ${secret}` }),
    firstPath:
      '/v1/api/search?from=now-1d&to=now&sort=published%20desc&size=50&fq=class:text&fl=uno&fl=title&fl=published&fl=status&fl=revision&wt=json',
    paths: /^\/v1\/api\/(latest|search)$/,
    timeout: 12_000,
    secretName: 'le Bearer token',
  },
} as const;

/** "AP" or "AFP". */
export type AgencyCode = keyof typeof agencies;

/** The normal form of an agency's feed or search address; fails for any to which its secret must not go. */
export function agencyEndpoint(code: AgencyCode, value: string): string {
  const address = parseAddress(value);
  if (!address) throw new Error('URL du fil invalide.');
  const { service, paths } = agencies[code];
  // Looks for the word anywhere in a parameter's name and in any letter case, so X-Signature is
  // refused like signature.
  const isSigned = [...address.searchParams.keys()].some(name => /signature/i.test(name));
  if (isSigned || !paths.test(pathAtService(address, service) ?? ''))
    throw new Error(
      'Utilise uniquement l’URL officielle de recherche ou du fil ; saisis le secret dans le champ séparé.',
    );
  // Set replaces a value that is already there, so an AP address with in_my_plan=false, or without
  // it, leaves with true.
  if (code === 'AP') address.searchParams.set('in_my_plan', 'true');
  return address.href;
}
