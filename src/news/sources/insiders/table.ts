/*
 * Turns insider transactions and analyst headlines into one table of text lines, newest first, and
 * words the status of the analyst providers. Both kinds become the same line shape, whose time
 * serves for sorting and is not itself a cell. Selection by company and filter comes first,
 * formatting after it.
 */
import { decimal, missing } from '../../../shell/formats';
import type { InsiderTransaction, NewsArticle } from '../../types';
import { joined } from '../../views/joined';
import { shortMoment } from './collector';

/** One line of the table of insiders and analysts. */
export interface CorporateLine {
  time: number;
  cells: string[];
  tooltip: string;
}

const mostLines = 150;
const dollars = decimal({ style: 'currency', currency: 'USD', maximumFractionDigits: 2 });
const count = decimal({});
/**
 * Tested against code and name together, in any case of letters, so a provider is recognised by
 * either.
 */
const analystProvider = /BRFUPDN|analyst|briefing|benzinga|fly on the wall/i;

function insiderLine(row: InsiderTransaction): CorporateLine {
  const { price, value, direction, publicationDate = 'non fournie' } = row;
  const cells = [
    row.symbol,
    `${row.label} (${row.code || '?'})`,
    joined([row.executive, row.role]),
    `Transaction ${row.transactionDate}\nPublication ${publicationDate} · heure non fournie\nCollecte ${shortMoment(row.firstSeen)} NY`,
    joined(
      [
        `${count(row.shares)} titres`,
        Number.isFinite(price) && `× ${dollars(price)}`,
        Number.isFinite(value) && `= ${dollars(value)}`,
      ],
      ' ',
    ),
    direction > 0
      ? 'Contexte achat'
      : direction < 0
        ? 'Contexte vente · poids réduit'
        : 'Neutre · descriptif',
  ];
  // Sorted by when the row was first seen, not by the transaction date, which carries no hour.
  return { time: row.firstSeen, cells, tooltip: `${row.summary} ${row.source}` };
}

/**
 * Needs a headline with an analystAction; corporateLines lets no other through.
 */
function analystLine({
  analystAction,
  symbols = [],
  time,
  articleDate = missing,
  headline,
}: NewsArticle): CorporateLine {
  const {
    label,
    firm,
    fromRating = missing,
    toRating = missing,
    target,
    priorTarget,
    direction,
  } = analystAction!;
  // Without a target there is no aim at all, even if a prior target is known. With both, the prior
  // one stands left of the arrow.
  const aim = target && `cible ${joined([priorTarget && dollars(priorTarget), dollars(target)], ' → ')}`;
  const cells = [
    symbols.join(', '),
    label,
    firm ?? 'Firme non précisée',
    time === undefined ? articleDate : `${shortMoment(time)} NY`,
    joined([`${fromRating} → ${toRating}`, aim]),
    direction > 0 ? 'Haussier estimé' : direction < 0 ? 'Baissier estimé' : 'Neutre / non déterminé',
  ];
  // A headline without a time counts as 0 and sinks below the dated lines, where the limit cuts
  // first.
  return { time: time ?? 0, cells, tooltip: headline };
}

/** The newest operations of some companies; the filter is a kind, a code of insiders or an action of analysts. */
export function corporateLines(
  insiders: readonly InsiderTransaction[],
  headlines: readonly NewsArticle[],
  companies: readonly string[],
  filter: string,
): CorporateLine[] {
  // An empty filter passes everything, "insider" every insider row, and a code such as "P" only
  // rows carrying it.
  const passes = (kind: string, code: string) => ['', kind, code].includes(filter);
  const declared = insiders.filter(
    ({ symbol, code }) => companies.includes(symbol) && passes('insider', code),
  );
  const rated = headlines.filter(
    ({ analystAction, symbols }) =>
      analystAction &&
      passes('analyst', analystAction.action) &&
      symbols?.some(symbol => companies.includes(symbol)),
  );
  // Sorting in place is harmless because filter has made a new array. Cutting here spares
  // formatting and loses nothing: the final 150 lines can't hold more than the 150 newest
  // insiders. With 400 insiders and 30 ratings, 180 lines are formatted and 150 kept.
  const newest = declared.sort((a, b) => b.firstSeen - a.firstSeen).slice(0, mostLines);
  return [...newest.map(insiderLine), ...rated.map(analystLine)]
    .sort((a, b) => b.time - a.time)
    .slice(0, mostLines);
}

/** Says whether the relay has a provider that tells of analysts. */
export function analystStatus(
  headlines: readonly NewsArticle[],
  providers: Readonly<Record<string, string>>,
  isConnected: boolean,
): string {
  if (!isConnected) return 'Analystes : relais IBKR non connecté.';
  const names = Object.entries(providers).flatMap(([code, name]) =>
    analystProvider.test(`${code} ${name}`) ? name : [],
  );
  if (!names.length)
    return 'Analystes : aucun fournisseur spécialisé annoncé. Les manchettes reçues restent analysées ; accès complet selon tes droits API IBKR.';
  // Counts recognised actions in all headlines, whatever companies or filter the table uses.
  const actions = headlines.filter(({ analystAction }) => analystAction).length;
  return `Analystes : ${names.join(', ')} annoncé(s) par TWS · ${actions} action(s) reconnue(s).`;
}
