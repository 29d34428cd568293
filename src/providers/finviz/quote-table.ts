/*
 * Draws the quotes and the status line beneath the chart. The returned function is called with
 * each reading; it rebuilds the rows only for another snapshot, but writes the status line every
 * time, since state and access change on their own.
 */
import { decimal, missing, quoteDateTime, whole } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { makeElement } from '../../shell/make-element';
import { color, paintText } from '../../shell/paint';
import type { FinvizFeedState } from './feed';
import type { FinvizReading } from './feeds';
import type { FinvizQuote } from './quotes';

const dollars = decimal({ style: 'currency', currency: 'USD', currencyDisplay: 'narrowSymbol' });
const change = decimal({ style: 'percent', maximumFractionDigits: 2, signDisplay: 'exceptZero' });

const notes: Record<FinvizFeedState, string> = {
  idle: 'Finviz Elite est requis pour les cotations du Top 10.',
  loading: 'Chargement des cotations…',
  permission: 'Autorise l’accès à Finviz Elite.',
  rights: 'Vérifie l’accès Finviz Elite dans API Data.',
  quota: 'Limite Finviz atteinte · reprise automatique.',
  unavailable: 'Cotations momentanément indisponibles.',
  available: '',
};

/**
 * `changePct` is in points while the formatter takes a share: 1.5 becomes 0.015 and reads as 1.5
 * %.
 */
function quoteRow({ symbol, price, changePct, volume }: FinvizQuote): HTMLTableRowElement {
  const texts = [
    symbol,
    dollars(price),
    changePct === undefined ? missing : change(changePct / 100),
    whole(volume),
  ];
  const row = makeElement(document, 'tr', {}, ...texts.map(text => makeElement(document, 'td', {}, text)));
  // Cell 2 is the change; whoever reorders `texts` must adapt this index.
  row.cells[2].className = color(changePct);
  return row;
}

/** The quotes of the ten heaviest companies; gives what draws them. */
export function createQuoteTable(): (reading: FinvizReading<'quotes'>, hasAccess: boolean) => void {
  const table = $<HTMLTableElement>('chart-finviz-quotes')!;
  const status = $('chart-finviz-quotes-status')!;
  let drawn: unknown;
  return function renderFinvizQuotes({ state, snapshot }, hasAccess) {
    // Compared by identity, so new quotes must come in a new snapshot object.
    if (snapshot !== drawn) {
      drawn = snapshot;
      table.hidden = !snapshot;
      table.tBodies[0].replaceChildren(...(snapshot?.quotes ?? []).map(quoteRow));
    }
    const readAt = snapshot && `Dernier relevé · ${quoteDateTime(snapshot.fetchedAt)} NY`;
    // `idle` with access means that only the trading session is lacking, not the subscription.
    const isAsleep = state === 'idle' && hasAccess;
    const note = isAsleep ? 'Cotations pendant la séance régulière NY.' : notes[state];
    // While older quotes are on view, a reload isn't announced.
    const isQuiet = state === 'loading' && snapshot;
    paintText(status, [readAt, !isQuiet && note].filter(Boolean).join(' · '));
  };
}
