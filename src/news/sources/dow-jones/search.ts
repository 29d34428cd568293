import { endpoints } from '../../../shell/endpoints';
import { parseAddress } from '../../../shell/net/parse-address';
import { pathAtService } from '../keyed-access';

/** The paths of an answer's list, and of the fields in each of its results. */
export const mappingNames = ['rows', 'title', 'date', 'id', 'link'] as const;

/** Where an answer holds what: names separated by points. */
export type DowJonesMapping = Record<(typeof mappingNames)[number], string>;

/** The search of the trader's subscription. */
export interface DowJonesSearch {
  endpoint: string;
  method: 'GET' | 'POST';
  body: string;
  accept: string;
  mapping: DowJonesMapping;
  /** In seconds. */
  interval: number;
}

/** The normal form of a search address; fails for any to which the token must not go. */
export function dowJonesEndpoint(value: string): string {
  const address = parseAddress(value);
  if (!address) throw new Error('Renseigne l’URL exacte de recherche fournie par Dow Jones.');
  if (pathAtService(address, 'dowJones') === undefined)
    throw new Error(
      `Le jeton doit être envoyé uniquement à ${endpoints.dowJones.url} dans l’en-tête Authorization.`,
    );
  return address.href;
}

/** The value in a request's body; fails for a sign-in, whose secrets would be stored with it. */
export function validateBody(text: string): unknown {
  return JSON.parse(text.trim() || '{}', (name, value) => {
    if (/^(password|client_secret|(access|id|refresh)_token)$/i.test(name))
      throw new Error(
        'Utilise une requête Newswires de contenu, pas la requête d’authentification. Le jeton a son champ séparé.',
      );
    return value;
  });
}

/** The search that the fields of the form describe; fails with what is wrong in them. */
export function readSearch(field: (name: string) => string): DowJonesSearch {
  const endpoint = dowJonesEndpoint(field('endpoint').trim());
  const accept = field('accept');
  if (!/^[ -~]{1,150}$/.test(accept) || accept.includes('{{')) throw new Error('En-tête Accept invalide.');
  const body = JSON.stringify(validateBody(field('body')));
  const mapping = Object.fromEntries(mappingNames.map(name => [name, field(name).trim()])) as DowJonesMapping;
  if (Object.values(mapping).some(path => /[^\w.]/.test(path)))
    throw new Error('Chemin JSON invalide : utilise des noms séparés par des points.');
  if (!mapping.title || !mapping.date) throw new Error('Renseigne les chemins JSON du titre et de la date.');
  const method = field('method');
  const interval = Number(field('interval'));
  if ((method !== 'GET' && method !== 'POST') || !(interval >= 15 && interval <= 3600))
    throw new Error('Intervalle autorisé : 15 à 3 600 secondes, selon ton contrat.');
  return { endpoint, method, body, accept, mapping, interval };
}
