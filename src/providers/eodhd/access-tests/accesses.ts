/*
 * Tries the separate accesses of an EODHD subscription for one stock and reports each outcome as a
 * state, a French message and the parsed data. The tests share one signature and may throw;
 * `runEodhdDataTest` runs one of them and turns a failure into a result. `eodhdTestTypes` gives
 * the list and order that a caller walks through. Some results also carry a record or corporate
 * actions for the caller to pass on.
 */
import { calendarDay } from '../../../market-time/time/clock';
import { ServiceError } from '../../../shell/net/service-error';
import type { FundamentalsRecord } from '../../fundamentals/record';
import { eodhdCredential } from '../access';
import { requireRosterSymbol } from '../answers';
import { eodhdJson } from '../client';
import { type EodhdCorporateAction, parseEodhdCorporateActions } from '../corporate-actions';
import { fetchEodhdFundamentals } from '../fundamentals/source';
import { parseEodhdNews, utcDay } from '../news/articles';
import { optionsRoute, parseEodhdOptionContracts } from '../options/contracts';
import { testEodhdRealtime } from './realtime';

/** How the test of one access stands. */
export interface EodhdTestResult {
  state: 'testing' | 'verified' | 'limited' | 'error';
  message: string;
  /** Only what was parsed: never the key, never the provider's own words. */
  sample?: unknown;
  /** What the workstation keeps of it. */
  record?: FundamentalsRecord;
  /**
   * Set by the corporate test, even when the list is empty.
   */
  actions?: EodhdCorporateAction[];
}

type Test = (symbol: string, signal: AbortSignal) => Promise<EodhdTestResult>;

/**
 * Counts from the current UTC day; a negative number lies in the past.
 */
const inDays = (days: number) => utcDay(Date.now() + days * calendarDay);
const kindOf = (error: unknown) => (error instanceof ServiceError ? error.kind : undefined);

/**
 * An empty list is `limited`, not an error: the service answered, but there was no data to confirm
 * the access with.
 */
const listResult = (sample: unknown[], some: string, none: string): EodhdTestResult =>
  sample.length
    ? { state: 'verified', message: `${sample.length} ${some}`, sample }
    : { state: 'limited', message: none, sample };

/**
 * The same object serves as `sample` to be shown and as `record` to be kept.
 */
const fundamentals: Test = async (symbol, signal) => {
  const record = await fetchEodhdFundamentals(symbol, { token: await eodhdCredential(), signal });
  return {
    state: 'verified',
    message: 'Fondamentaux reçus · périodes et unités conservées.',
    sample: record,
    record,
  };
};

const news: Test = async (symbol, signal) => {
  const query = { s: `${symbol}.US`, limit: 5, from: inDays(-30), to: inDays(0) };
  return listResult(
    parseEodhdNews(await eodhdJson('news', query, { signal })),
    'nouvelle(s) reçue(s), sentiment affiché si fourni.',
    'Réponse valide, aucune nouvelle reçue pour ce titre et cette période.',
  );
};

/**
 * Starting from today and sorting by expiration brings the five contracts that expire soonest.
 */
const options: Test = async (symbol, signal) => {
  const query = {
    'filter[underlying_symbol]': symbol,
    'filter[exp_date_from]': inDays(0),
    sort: 'exp_date',
    'page[limit]': 5,
  };
  return listResult(
    parseEodhdOptionContracts(await eodhdJson(optionsRoute, query, { signal }), symbol),
    'contrat(s) reçu(s) · cotations EOD, dates fournisseur affichées.',
    'Réponse valide, aucun contrat non expiré reçu.',
  );
};

function accessText(answer: PromiseSettledResult<unknown>): string {
  if (answer.status === 'fulfilled') return 'Accès reçu';
  const kind = kindOf(answer.reason);
  return kind === 'rights' ? 'Accès refusé' : kind === 'quota' ? 'Quota atteint' : 'Réception impossible';
}

/**
 * Dividends and splits are separate routes, so one can be refused while the other answers.
 * `allSettled` keeps what arrived; with `Promise.all` one refusal would lose both.
 */
const corporate: Test = async (symbol, signal) => {
  const [from, to] = [-365, 90].map(inDays);
  const answers = await Promise.allSettled(
    ['div', 'splits'].map(route => eodhdJson(`${route}/${symbol}.US`, { from, to }, { signal })),
  );
  // The answers keep the order of the routes: place 0 is the dividends, place 1 the splits. A
  // failed route adds no actions.
  const actions = answers.flatMap((answer, place) =>
    answer.status === 'fulfilled'
      ? parseEodhdCorporateActions(answer.value, symbol, place ? 'split' : 'dividend')
      : [],
  );
  // The count picks the state: 0 answers give `error`, 1 `limited`, 2 `verified`. Two valid but
  // empty answers are therefore `verified`, unlike in `listResult`.
  const arrived = answers.filter(({ status }) => status === 'fulfilled').length;
  const [dividends, splits] = answers.map(accessText);
  return {
    state: (['error', 'limited', 'verified'] as const)[arrived],
    message: `Dividendes : ${dividends} · splits : ${splits}. ${actions.length} événement(s) reçu(s) du ${from} au ${to}. Une liste vide ne signifie pas qu’une opération existe.`,
    sample: actions,
    actions,
  };
};

const realtime: Test = async (symbol, signal) => {
  const { state, message, samples } = await testEodhdRealtime(symbol, {
    token: await eodhdCredential(),
    signal,
  });
  return { state, message, sample: samples };
};

/** The accesses of a subscription, in the order in which they are tested. */
export const eodhdTestTypes = [
  { id: 'fundamentals', label: 'Fundamental Data', test: fundamentals },
  { id: 'news', label: 'Financial News', test: news },
  { id: 'options', label: 'Options Data · EOD', test: options },
  { id: 'corporate', label: 'Splits et Dividendes', test: corporate },
  { id: 'realtime', label: 'Real-Time Prices · actions US', test: realtime },
] as const;

/** Tests one access for a stock; a failure is a result, too. */
export async function runEodhdDataTest(
  test: Test,
  symbol: string,
  signal: AbortSignal,
): Promise<EodhdTestResult> {
  try {
    // Inside the `try`, so a symbol that is turned down here also becomes a result instead of a
    // rejection.
    requireRosterSymbol(symbol);
    // The `await` is needed: without it a rejected test would leave the function past the `catch`.
    return await test(symbol, signal);
  } catch (error) {
    // A spent quota says nothing about the rights of the subscription, so it is not an `error`.
    if (kindOf(error) === 'quota') return { state: 'limited', message: 'Quota EODHD atteint.' };
    const message =
      kindOf(error) === 'rights'
        ? 'Clé ou droits de cet abonnement refusés pour cette API.'
        : 'Test impossible ou réponse incompatible ; accès non confirmé.';
    // The texts are fixed, so nothing of the caught error's own message reaches the page.
    return { state: 'error', message };
  }
}
