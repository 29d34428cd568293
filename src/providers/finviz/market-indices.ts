import { ServiceError } from '../../shell/net/service-error';
import { finvizApiToken } from './access';
import { finvizAddress } from './address';
import { finvizTable } from './csv';
import { checkExport, percentCell } from './quotes';
import { type FinvizRequest, requestFinviz } from './request';

/** A fund that stands for an index which Finviz doesn't quote. */
export interface FinvizEtfQuote {
  symbol: 'VIXY' | 'UUP';
  price: number;
  /** Change of the day in per cent. */
  changePct: number;
  instrument: 'etf';
  delay: 'realtime';
  /** When the quote arrived: the export tells no trade time. */
  time: number;
  timeBasis: 'received';
  /** When Finviz made the answer. */
  responseAt?: number;
  /** The answer came straight from Finviz, not from a cache on the way. */
  freshnessVerified: boolean;
}

/** The funds behind the VIX and the dollar index, each where it could be read. */
export interface FinvizEtfSnapshot {
  source: 'Finviz';
  fetchedAt: number;
  quotes: { VIX?: FinvizEtfQuote; DXY?: FinvizEtfQuote };
}

const indices = { VIXY: 'VIX', UUP: 'DXY' } as const;
const invalid = (message: string) => new ServiceError('invalid', message);

/** When an answer was made, and whether that was right before it arrived. */
function receipt(headers: Headers | undefined, requestedAt: number, fetchedAt: number) {
  const read = (name: string) => headers?.get(name) ?? '';
  const responseAt = Date.parse(read('date'));
  const caches = ['cache-status', 'cf-cache-status', 'x-cache'].map(read).join(' ');
  const freshnessVerified =
    responseAt >= requestedAt - 15_000 &&
    responseAt <= fetchedAt + 5000 &&
    fetchedAt - responseAt <= 30_000 &&
    (!headers?.has('age') || (/^\d+$/.test(read('age')) && Number(read('age')) <= 15)) &&
    !/\b(?:stale|updating)\b/i.test(caches) &&
    !/\b11[01]\s/.test(read('warning'));
  return { ...(Number.isFinite(responseAt) && { responseAt }), freshnessVerified };
}

/** Reads the export of the two funds. Without the answer's headers nobody knows how fresh it is. */
export function parseFinvizMarketIndicesCsv(
  csv: string,
  fetchedAt: number,
  { headers, requestedAt = fetchedAt }: { headers?: Headers; requestedAt?: number } = {},
): FinvizEtfSnapshot {
  checkExport(
    csv,
    fetchedAt,
    'Export des FNB Finviz Elite inexploitable.',
    'Accès à l’export des FNB Finviz Elite refusé.',
  );
  const { keys, rows } = finvizTable(csv);
  const [tickerAt, priceAt, changeAt] = ['ticker', 'price', 'change'].map(key => keys.indexOf(key));
  if (Math.min(tickerAt, priceAt, changeAt) < 0) throw invalid('Colonnes des FNB Finviz Elite manquantes.');
  const facts = receipt(headers, requestedAt, fetchedAt);
  const quotes: FinvizEtfSnapshot['quotes'] = {};
  for (const symbol of ['VIXY', 'UUP'] as const) {
    const [row, ...others] = rows.filter(cells => cells[tickerAt].toUpperCase() === symbol);
    const price = /^[+-]?\d+(?:\.\d*)?$/.test(row?.[priceAt]) ? Number(row[priceAt]) : 0;
    const changePct = percentCell(row?.[changeAt]);
    if (others.length || !(price > 0) || changePct === undefined) continue;
    quotes[indices[symbol]] = {
      symbol,
      price,
      changePct,
      instrument: 'etf',
      delay: 'realtime',
      time: fetchedAt,
      timeBasis: 'received',
      ...facts,
    };
  }
  if (!quotes.VIX && !quotes.DXY) throw invalid('Aucune cotation VIXY ou UUP exploitable.');
  return { source: 'Finviz', fetchedAt, quotes };
}

/** Loads the quotes of the two funds in one request. */
export async function loadFinvizMarketIndices(
  access: unknown,
  request: Pick<FinvizRequest, 'fetcher' | 'signal'> = {},
): Promise<FinvizEtfSnapshot> {
  const auth = finvizApiToken(access);
  if (!auth) throw new ServiceError('rights', 'Connecte Finviz Elite pour lire VIXY et UUP.');
  const requestedAt = Date.now();
  const query = { type: 'etf', v: '111', t: 'VIXY,UUP', auth };
  const answer = await requestFinviz(finvizAddress('finvizElite', '/export/screener', query), request);
  const csv = await answer.text();
  return parseFinvizMarketIndicesCsv(csv, Date.now(), { headers: answer.headers, requestedAt });
}
