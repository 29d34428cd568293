/*
 * Turns records, published results, insider transactions and news into uniform rows of text for
 * one kind of data. The entry point at the end makes a single availability test from the time of
 * the reading and the length of the horizon, and hands it to the builders that need it. News goes
 * through three steps: duplicates are merged, articles are kept by date and kind, and each becomes
 * one row per symbol. Ratios, filed reports and analyst ratings are taken from the records without
 * that test.
 */
import type { NewsArticle } from '../../../news/types';
import { fundamentalHorizonDays } from '../../../providers/fundamentals/horizon';
import { fundamentalMetrics } from '../../../providers/fundamentals/metrics';
import { formatFundamental, fundamentalValue } from '../../../providers/fundamentals/reading';
import type { FundamentalsRecord } from '../../../providers/fundamentals/record';
import { joined } from '../../company/parts';
import { newYork } from '../../texts';
import type { FlipReading } from '../evidence';
import { availability, type Dated, type DetailKind, type DetailRow, given } from './row';

/** What the rows are made from. */
export type DetailSources = Pick<
  FlipReading,
  'horizon' | 'shortDays' | 'input' | 'sourceRecords' | 'outsideEarnings'
>;

type IsAvailable = (item: Dated) => boolean;

const untimed = (date: string | undefined) => `${date ?? 'Date non fournie'} · heure non fournie`;
const inCurrency = (text: string, currency = '') => `${text} ${currency}`.trim();

function ratiosRow(record: FundamentalsRecord, replay = false): DetailRow {
  const { symbol, source, periodLabel, latestQuarter, fetchedAt, historicalReport } = record;
  // A metric is left out only when its value is undefined, so a ratio of 0 is still listed.
  const figures = fundamentalMetrics.map(metric => {
    const { value } = fundamentalValue(record, metric);
    return value !== undefined && `${metric.label} : ${formatFundamental(metric, value)}`;
  });
  return {
    symbol,
    source,
    title:
      periodLabel ??
      (latestQuarter
        ? `Dernier trimestre ${latestQuarter}`
        : replay
          ? 'Relevé historique'
          : 'Relevé courant'),
    details: joined(...figures) || 'Données de cet horizon non reçues',
    date: `${newYork(fetchedAt)} · ${historicalReport ? 'disponible pour le Replay' : 'collecte'}`,
  };
}

function resultRows(
  record: FundamentalsRecord,
  { horizon, input: { replay } }: DetailSources,
  isAvailable: IsAvailable,
): DetailRow[] {
  const { symbol, source, fetchedAt, earningsHistory = [], reports, historicalReport } = record;
  // Only the live short horizon lists quarterly surprises. They must pass the date test, so an
  // entry without a report date is dropped: its date counts as an empty string, which sorts before
  // the start of the window.
  if (horizon === 'short' && !replay)
    return earningsHistory
      .filter(({ reportDate }) => isAvailable({ publicationDate: reportDate, fetchedAt }))
      .map(({ period, reportDate, actual, consensus, currency = record.currency }) => ({
        symbol,
        source,
        title: `Résultats du trimestre ${period}`,
        details: inCurrency(`EPS réel ${given(actual)} · consensus ${given(consensus)}`, currency),
        date: untimed(reportDate),
      }));
  // The long horizon reads annual reports and the medium one quarterly reports. The short one gets
  // here only in a replay, where the record itself tells which kind it was built from.
  const isAnnual = horizon === 'long' || (horizon === 'short' && historicalReport === 'annual');
  // A replay dates the row by its filing, the day that matters for what was known; live, the row
  // shows the period.
  return ((isAnnual ? reports?.annual : reports?.quarterly) ?? []).map(
    ({ period, filingDate, revenue, netIncome, eps, currency }) => ({
      symbol,
      source,
      title: `${isAnnual ? 'Résultat annuel' : 'Résultat trimestriel'} · ${period}`,
      details: `${inCurrency(`Revenus ${given(revenue)} · bénéfice net ${given(netIncome)} · EPS ${given(eps)}`, currency)} · dépôt ${filingDate ?? 'date non fournie'}`,
      date: replay ? untimed(filingDate) : period,
    }),
  );
}

function outsideResultRows({ outsideEarnings }: DetailSources, isAvailable: IsAvailable): DetailRow[] {
  // A result known only to the day is printed without an hour, even if it has a time, because that
  // hour would be made up.
  return outsideEarnings
    .filter(isAvailable)
    .map(({ symbol, source, actual, consensus, time, timePrecision, publicationDate }) => ({
      symbol,
      source,
      title: 'Résultats publiés',
      details: `EPS ${given(actual)} · consensus ${given(consensus)}`,
      date: timePrecision === 'day' || !time ? untimed(publicationDate) : newYork(time),
    }));
}

function insiderRows({ sourceRecords, input }: DetailSources, isAvailable: IsAvailable): DetailRow[] {
  // The fetch time of the record is laid over each trade, so a trade from a record fetched after
  // the moment of the reading is left out, even if its publication date would fit.
  const declared = [...sourceRecords.values()]
    .flatMap(({ insiders = [], fetchedAt }) => insiders.filter(trade => isAvailable({ ...trade, fetchedAt })))
    .map(({ symbol, source, link, executive, code, transactionDate, shares, price, publicationDate }) => ({
      symbol,
      source,
      link,
      title: `${executive || 'Initié non nommé'} · code ${code || 'non fourni'}`,
      details: `Transaction ${transactionDate ?? 'date non fournie'} · ${given(shares)} titres × ${given(price)} · nature exacte et motivation à vérifier`,
      date: `${publicationDate} · date de déclaration`,
    }));
  // Here the moment when the transaction was first seen plays the part of the fetch time in the
  // test.
  const followed = (input.insiderRows ?? [])
    .filter(({ publicationDate, firstSeen }) => isAvailable({ publicationDate, fetchedAt: firstSeen }))
    .map(
      ({
        symbol,
        source,
        link,
        executive,
        label,
        code,
        transactionDate,
        shares,
        price,
        publicationDate,
      }) => ({
        symbol,
        source,
        link,
        title: executive || 'Initié',
        details: `${label || code} · transaction ${transactionDate} · ${given(shares)} titres × ${given(price)}`,
        date: publicationDate ?? 'Date de publication non fournie',
      }),
    );
  return [...declared, ...followed];
}

function fits(kind: DetailKind, article: NewsArticle, { horizon }: DetailSources): boolean {
  const { headline, tags = [], symbols = [], categories = [], analystAction } = article;
  // Headline and tags are searched as one text, so a match may span both: the headline "Analyst
  // view" with the tag "report" counts as a report.
  const isReport = /research|analyst.*report|investment.*outlook/i.test([headline, ...tags].join(' '));
  // The kinds don't exclude each other: an article with a symbol and an analyst action fits both
  // news and analysts on the short horizon.
  if (kind === 'news') return horizon !== 'medium' && symbols.length > 0;
  if (kind === 'earnings') return categories.includes('earnings');
  if (kind === 'analysts') return analystAction !== undefined || (horizon === 'long' && isReport);
  // Fundamentals and insiders never get here, as the entry point answers them earlier. The
  // remaining kinds take reports, and macro articles that name no symbol.
  return isReport || (categories.includes('macro') && !symbols.length);
}

function headlineRows(article: NewsArticle, { input }: DetailSources): DetailRow[] {
  const {
    symbols,
    headline,
    provider,
    link,
    time,
    timePrecision,
    articleDate,
    sentimentPolarity: polarity,
  } = article;
  // The empty object leaves all five undefined for an article without an analyst action, so their
  // parts drop out of the details.
  const { label, firm, fromRating, toRating, target } = article.analystAction ?? {};
  // A rating change needs both ends to be shown. Target and polarity are tested as numbers and not
  // for truthiness, so a neutral polarity of 0 still reads "0.00 / ±1".
  const details = joined(
    label,
    firm,
    fromRating && toRating && `${fromRating} → ${toRating}`,
    Number.isFinite(target) && `Objectif ${given(target)}`,
    Number.isFinite(polarity) && `Sentiment textuel EODHD ${polarity!.toFixed(2)} / ±1`,
  );
  const date = timePrecision === 'day' ? untimed(articleDate) : newYork(time);
  const source = input.providers?.[provider] || provider || article.source;
  // An article about three companies gives three rows, and each counts in the total of the dialog.
  // Without symbols it gives a single row under "Marché".
  return (symbols?.length ? symbols : ['Marché']).map(symbol => ({
    symbol,
    title: headline,
    details,
    source,
    date,
    link,
  }));
}

function ratingRows({ symbol, source, analystRatings = {}, fetchedAt }: FundamentalsRecord): DetailRow[] {
  const details = joined(...Object.entries(analystRatings).map(([name, count]) => `${name} ${given(count)}`));
  const title = 'Instantané des recommandations · distinct d’un rapport de recherche';
  // A record without ratings gives no row at all, rather than one with empty details.
  return details ? [{ symbol, source, title, details, date: `${newYork(fetchedAt)} · collecte` }] : [];
}

/** Every piece of data of one kind that was known at the reading and lies within its horizon. */
export function fundamentalDetailRows(kind: DetailKind, sources: DetailSources): DetailRow[] {
  const { horizon, shortDays, input } = sources;
  // If the horizon gives 7 days and the reading is on the 20th, items dated from the 13th to the
  // 20th pass, both ends included.
  const isAvailable = availability(input.now, fundamentalHorizonDays(horizon, shortDays));
  const records = [...sources.sourceRecords.values()];
  // Ratios come from the records prepared for the horizon, whereas the other kinds read the source
  // records.
  if (kind === 'fundamentals')
    return [...input.records.values()].map(record => ratiosRow(record, input.replay));
  if (kind === 'insiders') return insiderRows(sources, isAvailable);
  // The live feed and the archive may both hold an article.
  const articles = new Map(input.headlines?.map(article => [`${article.provider} ${article.id}`, article]));
  // The map is keyed by provider and id, so of two copies the later one wins but keeps the place
  // of the first.
  const headlines = [...articles.values()]
    .filter(article => isAvailable(article) && fits(kind, article, sources))
    .flatMap(article => headlineRows(article, sources));
  if (kind === 'earnings')
    return [
      ...records.flatMap(record => resultRows(record, sources, isAvailable)),
      ...outsideResultRows(sources, isAvailable),
      ...headlines,
    ];
  // Rating counts are a snapshot and not dated news, so they follow the headlines, and only on the
  // long horizon.
  return kind === 'analysts' && horizon === 'long'
    ? [...headlines, ...records.flatMap(ratingRows)]
    : headlines;
}
