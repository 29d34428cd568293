/*
 * Takes one search request out of a parsed Postman collection. The nested folders are flattened
 * into a list, the first request with a matching address is chosen, and its address, method,
 * Accept header and body are checked and handed back. Unfilled `{{…}}` variables in the address or
 * the body make the import fail.
 */
import { fieldsOf } from '../../../shell/values/records';
import { type DowJonesSearch, dowJonesEndpoint, validateBody } from './search';

type Fields = Record<string, unknown>;

const listOf = (value: unknown): Fields[] => (Array.isArray(value) ? value.map(fieldsOf) : []);

/**
 * Folders can stand within folders, so this calls itself; an entry without `item` gives an empty
 * list and ends the descent.
 */
const requestsIn = (folder: Fields): Fields[] =>
  listOf(folder.item).flatMap(entry => [
    ...requestsIn(entry),
    ...(entry.request ? [fieldsOf(entry.request)] : []),
  ]);

/**
 * Postman writes an address as a text or as a record with a `raw` text. With neither it becomes
 * empty, which the search pattern doesn't match.
 */
const addressOf = ({ url }: Fields) => String(typeof url === 'string' ? url : (fieldsOf(url).raw ?? ''));

/** The search request of a Postman collection, without its sign-in, variables or scripts; fails when it has none. */
export function importDowJonesRequest(
  collection: unknown,
): Pick<DowJonesSearch, 'endpoint' | 'method' | 'accept' | 'body'> {
  const search = requestsIn(fieldsOf(collection)).find(one =>
    /(realtime|content).*search/is.test(addressOf(one)),
  );
  if (!search)
    throw new Error(
      'Aucune requête de recherche Newswires trouvée. Importe la collection de contenu, pas celle d’authentification.',
    );
  if (addressOf(search).includes('{{'))
    throw new Error(
      'La collection contient encore des variables d’URL. Renseigne l’URL résolue fournie par Dow Jones dans le formulaire.',
    );
  const endpoint = dowJonesEndpoint(addressOf(search));
  const method = String(search.method).toUpperCase();
  if (method !== 'GET' && method !== 'POST') throw new Error('La recherche doit utiliser GET ou POST.');
  // A header that is switched off in Postman doesn't count; without another one,
  // `application/json` is used.
  const header = listOf(search.header).find(
    ({ key, disabled }) => /^accept$/i.test(String(key)) && !disabled,
  );
  const { mode, raw } = fieldsOf(search.body);
  // A body of another mode, such as form data, isn't carried over: an empty JSON object takes its
  // place.
  const body = mode === 'raw' && typeof raw === 'string' ? raw : '{}';
  if (body.includes('{{'))
    throw new Error(
      'Remplace les variables de la requête Postman avant l’import. Aucun identifiant ou jeton de la collection n’est importé.',
    );
  validateBody(body);
  return { endpoint, method, accept: String(header?.value ?? 'application/json'), body };
}
