/*
 * Turns an answer of Alpha Vantage into checked, sorted insider transactions of one company. Each
 * raw entry is cleaned field by field and dropped when its date, ticker, executive or number of
 * shares won't do. The id is built from the content of a transaction, which lets the caller pass
 * the previous list back in and keep the time at which each row was first seen. Only an unknown
 * symbol or an answer without a list of data throws; a bad entry is skipped.
 */
import { calendarDay, sessionClock } from '../../market-time/time/clock';
import { calendarDate } from '../../market-time/time/wall-time';
import { ndxNewsWeights } from '../nasdaq-scope';
import type { InsiderTransaction } from '../types';

type Entry = Record<string, unknown>;

const codeLabels = new Map([
  ['P', 'Achat déclaré'],
  ['S', 'Vente déclarée'],
  ['A', 'Attribution / acquisition'],
  ['M', 'Exercice / conversion'],
  ['F', 'Retenue fiscale / coût d’exercice'],
  ['G', 'Don'],
  ['I', 'Opération de régime salarié'],
  ['J', 'Autre opération'],
  ['D', 'Disposition · nature non précisée'],
]);
/**
 * A security counts as common stock when it matches this pattern and not the next one: "Common
 * Stock Option" matches both and is left out.
 */
const commonStock = /common|ordinary|capital stock|actions ordinaires|class [a-c]\b.*(?:stock|shares)/i;
const otherSecurity = /option|derivative|preferred|warrant|unit|restricted/i;
/** Only ever a link for the trader: nothing is asked of it. */
const filingSearch = 'https://www.sec.gov/edgar/search/';

/**
 * Accepts whatever the answer holds: null and undefined become empty text, and 240 characters is
 * the limit.
 */
const textOf = (value: unknown) =>
  String(value ?? '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 240);

/**
 * Empty text is refused first, since Number('') is 0 and a missing price would pass for a free
 * one. Negative, infinite and unreadable values give undefined too; a real 0 is kept.
 */
function numberOf(value: unknown): number | undefined {
  const text = textOf(value).replaceAll(',', '');
  return text && Number(text) >= 0 && Number(text) < Infinity ? Number(text) : undefined;
}

/**
 * Keeps the first ten characters, so a date followed by a time is accepted as well.
 */
function dateOf(value: unknown): string | undefined {
  const text = textOf(value).slice(0, 10);
  return text.startsWith('20') && calendarDate(text) !== undefined ? text : undefined;
}

function readEntry(entry: Entry, symbol: string, now: number): InsiderTransaction | undefined {
  const transactionDate = dateOf(entry.transaction_date);
  // The age runs from midnight UTC of the transaction date, as Date.parse reads a date without a
  // time.
  if (!transactionDate || now - Date.parse(transactionDate) > 91 * calendarDay) return undefined;
  // Dates in the form YYYY-MM-DD sort as text, so a plain comparison finds those after the current
  // session date.
  if (transactionDate > sessionClock(now).date || textOf(entry.ticker).toUpperCase() !== symbol)
    return undefined;
  const executive = textOf(entry.executive);
  const shares = numberOf(entry.shares);
  if (!executive || shares === undefined) return undefined;

  // The first of these fields that holds text gives the code; the later ones are fallbacks.
  const codes = [entry.transaction_code, entry.transaction_type, entry.acquisition_or_disposal];
  const code = (codes.map(textOf).find(Boolean) ?? '').toUpperCase();
  const role = textOf(entry.executive_title);
  const security = textOf(entry.security_type);
  const price = numberOf(entry.share_price);
  const common = commonStock.test(security) && !otherSecurity.test(security);
  // Only a purchase or a sale of common stock has a direction; a grant, a gift or shares withheld
  // for tax stay at 0.
  const direction = common && code === 'P' ? 1 : common && code === 'S' ? -1 : 0;
  // The id leaves out firstSeen and the publication date, so the same transaction read again gets
  // the same id. A missing price is written as null, which keeps it apart from a price of 0.
  return {
    id: JSON.stringify([symbol, transactionDate, executive, role, security, code, shares, price ?? null]),
    symbol,
    transactionDate,
    executive,
    role,
    security,
    code,
    shares,
    price,
    common,
    direction,
    publicationDate: dateOf(entry.filing_date) ?? dateOf(entry.publication_date),
    value: price === undefined ? undefined : shares * price,
    label: codeLabels.get(code) ?? `Code ${code || 'non fourni'} · nature indéterminée`,
    firstSeen: now,
    source: 'Alpha Vantage',
    summary: direction
      ? 'Contexte déclaré ; la motivation et le caractère programmé de l’opération ne sont pas fournis.'
      : 'Opération descriptive : aucune direction déduite.',
    link: `${filingSearch}#/q=${encodeURIComponent(symbol)}&filter_forms=4`,
  };
}

/** The transactions of a company's last quarter in an answer of Alpha Vantage, the latest first. Fails in French. */
export function parseInsiderTransactions(
  payload: unknown,
  symbol: string,
  now: number,
  previous: readonly InsiderTransaction[] = [],
): InsiderTransaction[] {
  if (!ndxNewsWeights.has(symbol)) throw new Error('Choisis une entreprise du Nasdaq-100.');
  const answer = (payload ?? {}) as Entry;
  if (!Array.isArray(answer.data))
    throw new Error(
      answer.Note || answer.Information || answer['Error Message']
        ? 'Alpha Vantage : clé, droits ou quota refusés. Les dernières données sont conservées.'
        : 'Réponse Insider Transactions invalide.',
    );
  // Remembers when each known transaction was first seen, as readEntry stamps every row with the
  // current time.
  const seen = new Map(previous.map(({ id, firstSeen }) => [id, firstSeen]));
  const rows = new Map<string, InsiderTransaction>();
  for (const entry of answer.data.slice(0, 30_000)) {
    const row = readEntry(entry ?? {}, symbol, now);
    if (!row) continue;
    const firstSeen = seen.get(row.id);
    // Entries with the same id leave one row, the last read.
    rows.set(row.id, Number.isFinite(firstSeen) ? { ...row, firstSeen: firstSeen! } : row);
  }
  // Within a day the largest value goes first, a missing one counting as 0. The cut to 1500 comes
  // after the sort, so the oldest rows are those lost.
  return [...rows.values()]
    .sort((a, b) => b.transactionDate.localeCompare(a.transactionDate) || (b.value ?? 0) - (a.value ?? 0))
    .slice(0, 1500);
}
