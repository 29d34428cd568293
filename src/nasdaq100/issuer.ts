/*
 * Shows the figures of the company picked in a list inside a foldable panel. `createIssuerPart`
 * looks up the panel and the list once and returns a function to call on each update, which
 * remembers what it drew last and returns early when nothing relevant has changed.
 */
import { html, render } from 'lit-html';
import { missing } from '../shell/formats';
import { paintText } from '../shell/paint';
import { fullTime } from './formats';
import type { FinvizIssuerView } from './fundamentals/finviz-records';
import type { ViewPart } from './view-part';

const groupsMarkup = ({ groups }: Pick<FinvizIssuerView, 'groups'>) =>
  groups.map(
    ({ label, fields }) => html`<section>
      <h3>${label}</h3>
      <dl>${fields.map(field => html`<div><dt>${field.label}</dt><dd ?data-missing=${field.text === missing}>${field.text}</dd></div>`)}</dl>
    </section>`,
  );

/** Makes the part that shows the figures of one company; gives what draws it. */
export function createIssuerPart(get: ViewPart) {
  const panel = get<HTMLDetailsElement>('issuer');
  const list = get<HTMLSelectElement>('issuer-symbol');
  let drawn = '';
  return function drawIssuer(
    read: (symbol: string) => FinvizIssuerView | undefined,
    hasAccess: boolean,
  ): void {
    // A closed panel is skipped without touching `drawn`, so it needs another call once it is
    // open.
    if (!panel.open) return;
    const symbol = list.value;
    const record = read(symbol);
    // Figures that change while symbol, time, source and access stay equal are not drawn again.
    const key = [symbol, record?.fetchedAt, record?.source, hasAccess].join();
    if (key === drawn) return;
    drawn = key;
    const absence = hasAccess
      ? `Aucun relevé Finviz disponible pour ${symbol}.`
      : 'Configure l’accès Finviz Elite dans API Data → Finviz.';
    const facts = record && [
      record.sector,
      record.industry,
      record.source,
      `Relevé du ${fullTime(record.fetchedAt)} NY`,
    ];
    paintText(get('issuer-status'), facts?.filter(Boolean).join(' · ') ?? absence);
    // Without a record the empty list clears the figures of the company shown before.
    render(groupsMarkup(record ?? { groups: [] }), get('issuer-groups'));
  };
}
