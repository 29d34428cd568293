/*
 * Shows which companies move the index, as a foldable panel with a table of up to ten rows. The
 * markup must be in the page before the setup runs, because the setup looks up its elements by
 * their `data-rank-*` attributes. The period and the order live in the two selects, the chosen
 * list in a variable of the setup. A control never paints the table itself: it calls `onChange`,
 * and the owner of the panel is expected to answer with `draw`, which ranks the quotes afresh and
 * fills in the texts and rows.
 */
import { html, type TemplateResult } from 'lit-html';
import type { NasdaqRow } from '../../market-time/nasdaq-roster';
import { decimal } from '../../shell/formats';
import { paintText } from '../../shell/paint';
import { amount, withUnit } from '../formats';
import { paintEmpty, paintRows } from '../paint-rows';
import { type PeriodKey, periods } from '../periods';
import type { NasdaqQuotes } from '../quotes/quote';
import { type RankingGroup, rankingGroups, rankNasdaqLeaders } from './rank';

/** The part of the view that ranks the companies. */
export interface NasdaqRankingsPart {
  /**
   * Lets the owner find out whether a drawing would have any effect.
   */
  readonly open: boolean;
  /** Shows the ranking; `mobile` tells that no quotes can come. */
  draw(rows: readonly NasdaqRow[], quotes: NasdaqQuotes, mobile: boolean): void;
}

/** The markup of the rankings, before anything is known. */
export function nasdaqRankingsMarkup(): TemplateResult {
  // The first button is marked as pressed and the level column starts hidden; both must agree with
  // the list that the setup starts with, `advance`. The regular session is written out as the
  // first option, so it is the one selected at the start.
  return html`<details data-ndx="rankings">
    <summary>Top 10 · Nasdaq-100</summary>
    <div class="ndx-controls">
      <label>Unité
        <select data-rank-period autocomplete="off">
          <option value="regular">Séance · vs clôture précédente</option>
          ${periods.map(([key, label]) => html`<option value=${key}>${label}</option>`)}
        </select>
      </label>
      <label>Classement par
        <select data-rank-order autocomplete="off">
          <option value="impact">Impact pondéré</option>
          <option value="weight">Poids dans l’indice</option>
        </select>
      </label>
      <div role="group" aria-label="Classement Nasdaq-100">
        ${rankingGroups.map(
          ([key, label], index) =>
            html`<button type="button" data-rank-group=${key} aria-pressed=${index === 0}>${label}</button>`,
        )}
      </div>
    </div>
    <p class="detail" data-rank-breadth></p>
    <p class="detail" data-rank-coverage></p>
    <div class="table-scroll" tabindex="0">
      <table aria-label="Classement Nasdaq-100">
        <thead>
          <tr>
            <th scope="col">Rang</th><th scope="col">Symbole</th><th scope="col">Poids</th>
            <th scope="col" data-rank-level hidden>Niveau $ US</th>
            <th scope="col" data-rank-variation>Variation</th><th scope="col">Impact estimé</th>
          </tr>
        </thead>
        <tbody data-rank-rows></tbody>
      </table>
    </div>
    <p class="detail" data-rank-help></p>
  </details>`;
}

const variationText = decimal({ maximumFractionDigits: 2, signDisplay: 'exceptZero' });
/**
 * Impacts are small: a weight of 0.3 % and a change of 1 % give 0.003 points, which two digits
 * would show as zero.
 */
const impactText = decimal({ maximumFractionDigits: 3, signDisplay: 'exceptZero' });

/** Brings the rankings to life. */
export function setupNasdaqRankings(panel: HTMLDetailsElement, onChange: () => void): NasdaqRankingsPart {
  const find = <Kind extends HTMLElement>(name: string) => panel.querySelector<Kind>(`[data-rank-${name}]`)!;
  const period = find<HTMLSelectElement>('period');
  const order = find<HTMLSelectElement>('order');
  const body = find<HTMLTableSectionElement>('rows');
  // In the order of `rankingGroups`, as the markup made them; `draw` relies on this when it pairs
  // buttons with counts by index.
  const buttons = [...panel.querySelectorAll<HTMLButtonElement>('[data-rank-group]')];
  let group: RankingGroup = 'advance';

  for (const button of buttons)
    button.addEventListener('click', () => {
      // The list is set before `onChange`, so that a drawing made within that call already shows
      // the new one.
      group = button.dataset.rankGroup as RankingGroup;
      for (const one of buttons) one.ariaPressed = String(one === button);
      onChange();
    });
  for (const control of [period, order]) control.addEventListener('change', onChange);
  // Needed because `draw` does nothing while the panel is closed: on opening, the content may be
  // old or still empty.
  panel.addEventListener('toggle', onChange);

  return {
    get open() {
      return panel.open;
    },
    draw(rows, quotes, mobile) {
      if (!panel.open) return;
      const { rankings, counts, breadth, changes, extremes } = rankNasdaqLeaders(
        rows,
        quotes,
        period.value as PeriodKey,
        order.value as 'impact' | 'weight',
      );
      const isExtreme = group === 'high' || group === 'low';
      // The counts cover the whole list, so a button can say 37 while the table stops at ten.
      for (const [index, [key, label]] of rankingGroups.entries())
        paintText(buttons[index], `${label} · ${counts[key]}`);
      // Companies with a change of exactly zero are in `changes` but on neither side, so the two
      // weights needn't add up to the weight covered.
      paintText(
        find('breadth'),
        changes
          ? `${counts.advance} en hausse · ${amount(breadth.advance)} % du poids\u2003 |\u2003 ${counts.decline} en baisse · ${amount(breadth.decline)} % du poids`
          : '',
      );
      paintText(
        find('coverage'),
        `Couverture · Variations ${changes}/${rows.length} · Références H/L ${extremes}/${rows.length}`,
      );
      // The header must be hidden exactly when the rows leave out their level cell, or the columns
      // no longer line up: six with it, five without.
      find('level').hidden = !isExtreme;
      paintText(find('variation'), isExtreme ? 'Écart au niveau précédent' : 'Variation');
      paintText(
        find('help'),
        isExtreme
          ? 'Chaque haut ou bas est comparé à la fenêtre précédente de même durée. L’impact pondère l’écart de dépassement.'
          : 'L’impact estimé, en points de %, multiplie la variation du titre par son poids dans l’indice.',
      );
      const label = rankingGroups.find(([key]) => key === group)![1];
      panel.querySelector('table')!.ariaLabel = `Top 10 · ${label}`;

      if (!rankings[group].length) {
        // Tells two kinds of empty list apart. With fresh data, no company belongs in the list;
        // without any, the quotes are what is missing, and the reason depends on `mobile`.
        const hasData = isExtreme ? extremes : changes;
        const reason = hasData
          ? `Aucun titre · ${label.toLowerCase()} pour cette unité.`
          : mobile
            ? 'Cotations indisponibles sur Android.'
            : 'Données insuffisantes pour cette unité. Vérifie le fournisseur de cotations.';
        return paintEmpty(body, reason, isExtreme ? 6 : 5);
      }
      const tone = group === 'advance' || group === 'high' ? 'bull' : 'bear';
      // The cells follow the order of the table's headers. For a company of weight 10 whose high
      // goes from 10 to 11, they show the level 11, a variation of 10 and an impact of 1.
      paintRows(
        body,
        rankings[group].map(({ symbol, name, weight, level, variation, impact }, index) => ({
          key: symbol,
          tone,
          title: name,
          cells: [
            String(index + 1),
            symbol,
            `${amount(weight)} %`,
            ...(isExtreme ? [amount(level)] : []),
            { text: withUnit(variation, variationText), tone },
            { text: withUnit(impact, impactText, ' pt de %'), tone },
          ],
        })),
      );
    },
  };
}
