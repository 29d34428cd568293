/*
 * Fetches Finviz news and hands the text to the parsers. Market news comes from the export when
 * the access holds a token, and from the public page when that is allowed and the export fails or
 * is empty; company news has only its own page. An export error is held back until the public page
 * has answered, because the wait it asks for may still have to reach the caller.
 */
import { ServiceError } from '../../../shell/net/service-error';
import { finvizApiToken } from '../access';
import { finvizAddress } from '../address';
import { isPage } from '../csv';
import { type FinvizAnswer, type FinvizRequest, finvizInterruption, requestFinviz } from '../request';
import { longestNews, parseFinvizNewsCsv } from './export';
import type { FinvizNewsSnapshot } from './headline';
import { parseFinvizPublicNews } from './public-page';
import { isStockSymbol, parseFinvizStockNews } from './stock-news';

type NewsRequest = Pick<FinvizRequest, 'fetcher' | 'signal'>;

const exportLimit = 15_000;
const missingFeed = 'Flux des nouvelles Finviz indisponible.';

/**
 * An unreadable date header gives NaN, which fails both bounds in providerMarketDay, so the day of
 * fetchedAt is used there.
 */
const readingOf = ({ headers }: FinvizAnswer) => ({
  fetchedAt: Date.now(),
  providerTime: Date.parse(headers.get('date') ?? ''),
});

/**
 * A missing length header counts as 0 and passes: this only spares reading a body that announces
 * itself as too long.
 */
function checkSize({ headers }: FinvizAnswer, message: string): void {
  if (Number(headers.get('content-length')) > longestNews) throw new ServiceError('invalid', message);
}

async function loadEliteNews(auth: string, request: NewsRequest): Promise<FinvizNewsSnapshot> {
  const answer = await requestFinviz(finvizAddress('finvizElite', '/news_export', { v: '1', auth }), {
    ...request,
    timeoutMs: exportLimit,
    texts: { late: missingFeed, reading: missingFeed },
  });
  checkSize(answer, 'Export des nouvelles Finviz trop volumineux.');
  const csv = await answer.text();
  // Checked before parsing, so that a refused access is told as such and not as a malformed
  // export.
  if (isPage(csv)) throw new ServiceError('rights', 'Accès aux nouvelles Finviz refusé.');
  return { ...parseFinvizNewsCsv(csv, Date.now(), auth), via: 'elite' };
}

async function loadPublicNews(request: NewsRequest): Promise<FinvizNewsSnapshot> {
  const answer = await requestFinviz(finvizAddress('finviz', '/news'), { ...request, accept: 'text/html' });
  checkSize(answer, 'Page des nouvelles Finviz trop volumineuse.');
  // The body is awaited before readingOf runs, so fetchedAt is taken once the whole page has
  // arrived.
  return parseFinvizPublicNews(await answer.text(), readingOf(answer));
}

const waitOf = (error: unknown) => (error instanceof ServiceError && error.retryAfter) || 0;

/** Loads the market news: the trader's export, or the public page where it gives nothing and may be read. */
export async function loadFinvizNews(
  access: unknown,
  { includePublic, ...request }: NewsRequest & { includePublic?: boolean } = {},
): Promise<FinvizNewsSnapshot> {
  const { signal } = request;
  const token = finvizApiToken(access);
  if (!token && !includePublic) throw new ServiceError('rights', 'Accès Finviz requis pour les nouvelles.');
  let eliteError: unknown;
  try {
    if (token) {
      // The error is held back only when the public page may still help, and news is then
      // undefined. Otherwise it goes on to the outer catch.
      const news = await loadEliteNews(token, request).catch(error => {
        if (!includePublic || signal?.aborted) throw error;
        eliteError = error;
      });
      if (news && (news.headlines.length || !includePublic)) return news;
    }
    const news = await loadPublicNews(request);
    const retryAfter = waitOf(eliteError);
    return retryAfter ? { ...news, retryAfter } : news;
  } catch (error) {
    if (signal?.aborted) throw finvizInterruption('Chargement des nouvelles Finviz interrompu.');
    // When both readings fail, the longer wait wins: 60 s from the export against 30 s from the
    // page throws the export's error. On a tie, such as no wait at all, the page's error is
    // thrown.
    throw waitOf(eliteError) > waitOf(error) ? eliteError : error;
  }
}

/** Loads the news of one company from its public page. */
export async function loadFinvizStockNews(
  symbol: string,
  request: NewsRequest = {},
): Promise<FinvizNewsSnapshot> {
  if (!isStockSymbol(symbol)) throw new ServiceError('invalid', 'Symbole Finviz invalide.');
  const address = finvizAddress('finviz', '/stock', { t: symbol });
  const answer = await requestFinviz(address, { ...request, accept: 'text/html' });
  return parseFinvizStockNews(await answer.text(), symbol, readingOf(answer));
}
