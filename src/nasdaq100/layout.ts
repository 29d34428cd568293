/*
 * Builds the markup of the Nasdaq-100 view as lit-html templates, with table bodies, status lines
 * and counts left empty for other code to fill. `nasdaqLayout` puts the pieces together, while the
 * lists at the top supply column heads and select options. The shared `periods` feed the map's
 * horizon list, the heads of the stock table and the sort choices, so a new period appears in all
 * three at once. Refreshing and pausing start disabled; connecting is possible from the start.
 */
import { html } from 'lit-html';
import { ndxRosterDate } from '../market-time/nasdaq-roster';
import { endpoints } from '../shell/endpoints';
import { periods } from './periods';
import { nasdaqRankingsMarkup } from './rankings/rankings';

/** The page from which the built-in weights were copied. */
const ndxRosterSource = () => `${endpoints.slickcharts.url}/nasdaq100`;

/** The four counts of the breadth strip, with their names. */
const breadth = [
  ['change', 'Advance / Decline'],
  ['26', 'New High / New Low · 26 sem.'],
  ['52', 'New High / New Low · 52 sem.'],
  ['sma', 'Au-dessus / sous SMA 200'],
];

/**
 * Pairs of option value and label. The first entry is what the select shows at the start, because
 * no option is marked as selected. The label of `day` is replaced here to set it apart from
 * `regular`: one counts from the open, the other from the previous close. A share that closed at
 * 100, opened at 104 and stands at 106 is up 6 % on `regular` but about 1.9 % on `day`.
 */
const heatmapPeriods = [
  ['regular', 'Jour · depuis la clôture précédente'],
  ['1', '1 min'],
  ...periods.map(([key, label]) => [key, key === 'day' ? 'Séance · depuis l’ouverture' : label]),
];

/**
 * The order must match the cells of the rows, which are made elsewhere. The first five columns
 * have fixed places, 0 to 4, but those after the periods shift with their number: with n periods
 * the last price is in cell 5 + n and its change in 6 + n. The page test reads cells by index, so
 * a column added or moved here also affects it.
 */
const heads = [
  'Rang',
  'Symbole',
  'Société',
  'Poids',
  'Prochains résultats',
  ...periods.map(([, label]) => label),
  'Dernier ($ US)',
  'Var. (%)',
  'Échange ou réception · NY',
  'Flux',
];

/**
 * These heads must keep the order of the cells put into `heatmap-sector-rows`. As the note under
 * the table defines them, two companies with weights 8 and 4 and changes of 2 % and −1 %
 * contribute 0.16 − 0.04 = 0.12 points, and their sector's performance is 0.12 / 12, that is 1 %.
 * If the rebuilt index gained 0.4 %, the gap is 0.6 points.
 */
const sectorHeads = [
  'Rang',
  'Secteur',
  'Variation',
  'Écart vs NDX reconstitué',
  'Contribution observée au NDX',
  'Poids',
  'Couverture',
  'Hausses / baisses',
  'Lecture',
];

/**
 * Shared by the stock table and the sector table. `scope="col"` tells screen readers that the cell
 * names the column below it.
 */
const headCells = (names: readonly string[]) => names.map(name => html`<th scope="col">${name}</th>`);
/**
 * Reads the first two entries of each item as value and label. The values are what code gets from
 * the select, so changing one also means changing the code that compares it, whereas a label can
 * be reworded freely.
 */
const options = (list: readonly (readonly string[])[]) =>
  list.map(([value, label]) => html`<option value=${value}>${label}</option>`);

/**
 * Made once when the module loads, so the lists it uses must be defined above it. A lit-html
 * template is only a description, so the same one can be rendered into several roots. The two
 * values of the metric select are the string forms of `HeatmapChoice`. The controls marked
 * `hidden` stay out of sight until code reveals them. The thresholds of 80 % in the sector note
 * are plain text, so a change in the calculation has to be repeated there by hand.
 */
const overview = html`<div class="ndx-overview">
  <details data-ndx="heatmap-panel" open>
    <summary>Heatmap Nasdaq-100 · performance et fondamentaux</summary>
    <div class="ndx-controls">
      <label>Colorer par
        <select data-ndx="heatmap-metric" autocomplete="off">
          <option value="change-usd">Variation du cours ($ US)</option>
          <option value="change-pct">Variation du cours (%)</option>
        </select>
      </label>
      <label>Regrouper
        <select data-ndx="heatmap-grouping" autocomplete="off">
          <option value="sector">Par secteur d’activité</option>
          <option value="none">Vue globale</option>
        </select>
      </label>
      <label>Secteur
        <select data-ndx="heatmap-sector-filter" autocomplete="off"><option value="">Tous les secteurs</option></select>
      </label>
      <label data-ndx="heatmap-period-field">Horizon des variations / secteurs
        <select data-ndx="heatmap-period" autocomplete="off">${options(heatmapPeriods)}</select>
      </label>
    </div>
    <p class="detail" role="status" data-ndx="heatmap-price-status" hidden></p>
    <div class="ndx-controls">
      <button type="button" data-ndx="heatmap-load" hidden>Charger les fondamentaux</button>
      <button type="button" data-ndx="heatmap-pause" hidden>Pause</button>
      <p class="detail" role="status" data-ndx="heatmap-fundamental-status" hidden></p>
      <details data-ndx="heatmap-fundamental-settings" hidden>
        <summary>Réglages Finviz Elite</summary>
        <p class="detail">Ratios et secteurs du Nasdaq-100 via Finviz Elite. Sélectionne une tuile pour voir les données reçues et leur date.</p>
        <label class="ndx-choice"><input type="checkbox" data-ndx="heatmap-reload" autocomplete="off"> Recharger aussi le cache</label>
      </details>
    </div>
    <p class="detail" data-ndx="heatmap-coverage"></p>
    <div class="ndx-heatmap" role="group" data-ndx="heatmap" aria-label="Tuiles par poids Nasdaq-100"></div>
    <p class="detail ndx-selection" aria-live="polite" data-ndx="heatmap-detail">Sélectionne un titre pour voir sa contribution.</p>
    <details data-ndx="heatmap-sectors-panel">
      <summary>Analyse sectorielle · performance et sur/sous-performance</summary>
      <p class="detail" data-ndx="heatmap-sector-overview"></p>
      <p class="detail" data-ndx="heatmap-sector-classification"></p>
      <div class="table-scroll" tabindex="0">
        <table class="ndx-sectors">
          <thead><tr>${headCells(sectorHeads)}</tr></thead>
          <tbody data-ndx="heatmap-sector-rows"></tbody>
        </table>
      </div>
      <p class="detail">Performance sectorielle = moyenne pondérée des variations disponibles ; contribution = somme poids × variation / 100. Sur/sous-performance = écart de rendement avec le NDX reconstitué sur le même horizon. Classement confirmé à partir de 80 % du poids couvert dans le secteur et dans l’univers suivi, et de 80 % du poids classé par secteur ; sinon valeurs provisoires. Au survol d’une ligne : principaux moteurs et freins. Groupes selon les classifications Finviz disponibles.</p>
    </details>
  </details>
  <details data-ndx="earnings" open></details>
</div>`;

/** The whole view before anything is known. Every element that code looks for has its name in `data-ndx`. */
export const nasdaqLayout = () => html`<header class="options-header">
    <h2 id="nasdaq100-title">Nasdaq-100</h2>
    <button type="button" data-ndx="detach">Détacher</button>
    <button type="button" data-ndx="close">Fermer</button>
  </header>
  <div class="ndx-controls">
    <p role="status" data-ndx="status"></p>
    <button type="button" class="primary" data-ndx="connect">Connecter Finviz Elite</button>
    <button type="button" data-ndx="refresh" disabled>Actualiser</button>
    <button type="button" data-ndx="disconnect" disabled>Mettre en pause</button>
  </div>
  <dl class="ndx-breadth" aria-label="Largeur du marché Nasdaq-100">
    ${breadth.map(
      ([key, label]) => html`<div>
        <dt>${label}</dt>
        <dd data-ndx=${`breadth-${key}`}><strong class="positive"></strong> / <strong class="negative"></strong> <small></small></dd>
      </div>`,
    )}
  </dl>
  ${overview}
  <details id="ndx-issuer-details" data-ndx="issuer">
    <summary>Fondamentaux Finviz</summary>
    <div class="ndx-controls">
      <label>Titre <select data-ndx="issuer-symbol" autocomplete="off"></select></label>
      <p class="detail" role="status" data-ndx="issuer-status"></p>
    </div>
    <div class="ndx-issuer" data-ndx="issuer-groups"></div>
  </details>
  <div class="ndx-controls">
    <label>Afficher
      <select data-ndx="scope" autocomplete="off">
        <option value="top">Top 10 par poids</option>
        <option value="all">Tous les titres</option>
      </select>
    </label>
    <label>Rechercher <input type="search" data-ndx="search" placeholder="Symbole ou société" autocomplete="off" spellcheck="false"></label>
    <label>Trier par
      <select data-ndx="sort" autocomplete="off">
        <option value="weight">Poids Nasdaq-100</option>
        <option value="symbol">Symbole</option>
        <option value="bull">Plus fortes hausses (%)</option>
        <option value="bear">Plus fortes baisses (%)</option>
        ${options(periods.map(([key, label]) => [`impact-${key}`, `Impact absolu estimé · ${label}`]))}
      </select>
    </label>
  </div>
  ${nasdaqRankingsMarkup()}
  <div class="table-scroll ndx-stocks" tabindex="0" role="region" aria-label="Cours des titres du Nasdaq-100">
    <table>
      <thead><tr>${headCells(heads)}</tr></thead>
      <tbody data-ndx="rows"></tbody>
    </table>
  </div>
  <p class="detail">L’impact estimé multiplie le poids de référence par la variation Finviz. Les variations intrajournalières se calculent à partir des cotations reçues pendant la séance NY.
    <a href=${ndxRosterSource()} target="_blank" rel="noopener noreferrer">Pondérations de référence Slickcharts · ${ndxRosterDate}</a>
  </p>`;
