import { endpoints } from '../../shell/endpoints';
import { parseAddress } from '../../shell/net/parse-address';
import { finvizAddress } from './address';

const tokenForm = /^[\w.~+/=-]{12,512}$/;
const exportPaths = ['/export/screener', '/export', '/export.ashx'];
/** What a link of the trader keeps: view, filters, order and columns. */
const keptKeys = ['v', 'f', 'ft', 't', 's', 'o', 'r', 'c'];
/** A request with one of these gets a part of the market only. */
const filterKeys = ['f', 't', 's', 'r'];

const defaultView = '152';
const companyColumns = '0,1,2,3,4,7,8,9,10,11,12,13,14,15,22,23,32,33,35,36,37,38,39,40,41';

const range = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, index) => first + index);

/** The columns of an export that tells everything of a company. */
export const finvizFundamentalColumns = [
  ...range(1, 41),
  48,
  62,
  ...range(68, 70),
  ...range(73, 80),
  ...range(82, 85),
  ...range(127, 133),
  ...range(142, 149),
  151,
  154,
].join(',');

/** Where the screener export of an access is. */
export interface ScreenerRequest {
  address: string;
  token: string;
  /** Whether the trader's link leaves out a part of the market. */
  scope: 'market' | 'screen';
}

/** Makes the request of an Elite token, or of a link to an export as Finviz gives it; undefined for anything else. */
export function screenerRequest(access: unknown): ScreenerRequest | undefined {
  const entry = typeof access === 'string' ? access.trim() : '';
  const link = tokenForm.test(entry) ? new URLSearchParams({ auth: entry }) : exportQuery(entry);
  const token = link?.get('auth') ?? '';
  if (!link || !tokenForm.test(token)) return undefined;
  const query: Record<string, string> = {};
  for (const key of keptKeys) {
    const values = link.getAll(key);
    if (values.length > 1) return undefined;
    if (values[0]) query[key] = values[0];
  }
  const scope = filterKeys.some(key => key in query) ? 'screen' : 'market';
  query.v ??= defaultView;
  query.c ??= companyColumns;
  const address = finvizAddress('finvizElite', '/export/screener', { ...query, type: 'stocks', auth: token });
  return { address, token, scope };
}

/** The query of a link to an Elite export of stocks. */
function exportQuery(entry: string): URLSearchParams | undefined {
  const address = parseAddress(entry);
  if (entry.length > 8192 || entry.includes('#') || !address) return undefined;
  const { origin, pathname, searchParams, username, password } = address;
  const elite = new URL(endpoints.finvizElite.url);
  const folder = elite.pathname.replace(/\/$/, '');
  const isExport = origin === elite.origin && exportPaths.some(path => pathname === folder + path);
  if (!isExport || username || password || searchParams.getAll('auth').length !== 1) return undefined;
  return searchParams.getAll('type').every((type, index) => type === 'stocks' && !index)
    ? searchParams
    : undefined;
}

/** Whether a text is an access to Finviz Elite: a token or an export link. */
export function isFinvizAccess(access: unknown): access is string {
  return screenerRequest(access) !== undefined;
}

/** The token of an access to Finviz Elite. */
export function finvizApiToken(access: unknown): string | undefined {
  return screenerRequest(access)?.token;
}

/** The link to an export that tells everything of all companies, or of those of the Nasdaq-100. */
export function finvizFundamentalAccess(access: unknown, { nasdaq = false } = {}): string | undefined {
  const token = finvizApiToken(access);
  if (!token) return undefined;
  return finvizAddress('finvizElite', '/export/screener', {
    type: 'stocks',
    v: defaultView,
    ...(nasdaq && { f: 'idx_ndx' }),
    c: finvizFundamentalColumns,
    auth: token,
  });
}
