/*
 * Describes the backtest form as lit-html templates, cut into five titled groups that
 * `strategyMarkup` puts together. The group functions take nothing and read no state, so the
 * markup carries only the defaults. Field names and `bt-` ids are the contract with the rest of
 * the form: the dialog renders the templates, then finds controls by name to fill, hide or lock
 * them. Renaming a field also orphans its value in stored strategies, which are kept by field
 * name. The two lists of conditions start as empty containers that the rule editor fills.
 */
import { html, type TemplateResult } from 'lit-html';
import { tradeBiasTableMarkup } from '../../journal/bias-table/trade-bias-form';
import { horizonLabels } from '../../journal/units';
import { biasStrengthLabels } from '../../journal/words';
import { sessions } from '../../market-time/time/named-sessions';
import { type CandleFilterView, candleFilters, candleStages } from './candle-filters';
import { amount, box, choice, frameChoice, grid, group, note } from './controls';

/** What the names of the allowed biases' boxes begin with. */
export const biasPrefix = 'backtest-bias';

/**
 * Lets an amount be given in hundredths, as the default fee of 1.27 needs.
 */
const cents = { step: 0.01 };
/**
 * With `or` the threshold can close the trade alone. With `and` it also needs the exit conditions
 * at the same moment, as the note under the exits tells the user.
 */
const joins = Object.entries({ or: 'OU', and: 'ET' });

/**
 * The `?open` binding writes the attribute for true and leaves it out for false. Fields in a
 * closed fold still belong to the form and are still validated, which is why the dialog opens the
 * fold around an invalid field.
 */
const fold = (title: string, content: unknown, open = false) =>
  html`<details ?open=${open}><summary>${title}</summary>${content}</details>`;

/**
 * `accept` only narrows what the file picker offers; it doesn't check the content. These inputs
 * are left out of the stored strategy, since a page can't put a file back into them.
 */
const files = (name: string, label: string, accept: string, multiple: boolean) =>
  html`<label>${label}<input type="file" name=${name} accept=${accept} ?multiple=${multiple}></label>`;

/**
 * Holds the fields of all the sources at once; `refreshSourceFields` then shows those of the
 * chosen one. The expiry list is empty here because its options depend on the contract and the
 * start date. The resolution values are milliseconds as text, so `60000` is one minute. The last
 * paragraph is the line where the period scan reports.
 */
const data = () => [
  grid([
    choice(
      'source',
      'Source',
      Object.entries({
        zirivez: 'VevozudU',
        firstrate: 'FirstRate Data · 1 min',
        ticks: 'Fichier de ticks',
        rithmic: 'Rithmic et secours local · 1 min',
      }),
      'firstrate',
    ),
    choice('resolution', 'Résolution', [
      ['60000', '1 min'],
      ['1000', '1 s'],
    ]),
    choice('expiry', 'Échéance', []),
    files('files', 'Fichiers CSV, TXT ou ZIP FirstRate', '.zip,.csv,.txt', true),
    html`<label>Échéance Rithmic<input name="rithmicExpiry" placeholder="MNQZ2026 ou NQZ2026" spellcheck="false"></label>`,
    files('rithmicFirstRate', 'FirstRate de secours · 1 min', '.zip,.csv,.txt', false),
    files('rithmicTicks', 'Ticks de secours · même échéance', '.csv,.txt', true),
    box('rithmicPartial', 'Utiliser seulement les plages couvertes'),
    choice('zone', 'Fuseau des ticks', Object.entries({ NY: 'New York', UTC: 'UTC', EST: 'EST fixe' })),
    box('rollover', 'Périodes lead month selon les fichiers', { checked: true }),
    choice('instrument', 'Instrument simulé', Object.entries({ MNQ: 'MNQ', NQ: 'NQ' })),
  ]),
  grid([
    html`<label>Du · New York<input type="datetime-local" name="start" required></label>`,
    html`<label>Au · New York<input type="datetime-local" name="end" required></label>`,
    amount('warm', 'Jours de préchauffage', 7),
  ]),
  html`<p id="bt-file-period" role="status"></p>`,
];

/**
 * Spreads one duration over three fields named from the prefix: `loser` gives `loserH`, `loserM`
 * and `loserS`. Minutes and seconds stop at 59, so 90 minutes are entered as 1 hour and 30
 * minutes. All three start at 0, which the titles announce as switched off.
 */
const duration = (name: string, title: string) =>
  group(
    title,
    grid(
      [
        amount(`${name}H`, 'Heures', 0),
        amount(`${name}M`, 'Minutes', 0, { max: 59 }),
        amount(`${name}S`, 'Secondes', 0, { max: 59 }),
      ],
      'narrow',
    ),
  );

/**
 * Makes the same five fields for each kind of event, told apart by the prefix: `news` gives
 * `newsUse`, `newsAllow`, `newsBefore`, `newsAfter` and `newsCap`. By default the margins are 5
 * minutes on either side, and the cap of 0 refers to the global maximum.
 */
const eventPolicy = (kind: string, title: string) =>
  group(title, [
    grid([box(`${kind}Use`, 'Appliquer le filtre'), box(`${kind}Allow`, 'Autoriser les entrées')], 'narrow'),
    grid(
      [
        amount(`${kind}Before`, 'Minutes avant', 5),
        amount(`${kind}After`, 'Minutes après', 5),
        amount(`${kind}Cap`, 'Plafond (0 = global)', 0),
      ],
      'narrow',
    ),
  ]);

/**
 * The session boxes share one name, and each has its position in `sessions` as its value. A stored
 * strategy keeps those positions, so reordering that list would make old ticks point at other
 * sessions. With the first and third boxes ticked, the stored values are `0` and `2`.
 */
const hours = () => [
  grid([
    box('swing', 'Swing autorisé'),
    html`<label>Clôture day trading · NY<input type="time" name="cutoff" value="16:15" required></label>`,
  ]),
  fold('Séances autorisées · toutes par défaut', [
    grid(
      sessions.map(({ label, from, to }, index) =>
        box('session', `${label} · ${from}–${to}`, { value: String(index) }),
      ),
    ),
    grid(html`<label>Début personnalisé<input type="time" name="customStart"></label>
      <label>Fin personnalisée<input type="time" name="customEnd"></label>`),
  ]),
  grid(
    [
      duration('loser', 'Durée maximum perdant · 0 désactive'),
      duration('winner', 'Durée maximum gagnant · 0 désactive'),
    ],
    'halves',
  ),
  fold('Calendriers et plafonds pendant les événements', [
    grid(
      [
        eventPolicy('news', 'Annonces économiques'),
        eventPolicy('earnings', 'Résultats d’entreprises Nasdaq-100'),
      ],
      'halves',
    ),
    html`<label>Symboles d’earnings (séparés par des virgules)<input name="symbols" placeholder="NVDA, AAPL, MSFT"></label>`,
    note(
      'Les dates d’earnings sans heure forment un filtre sur la journée. Importe ou actualise le calendrier dans Nasdaq-100.',
    ),
  ]),
];

/**
 * The minimums keep the equity above zero and both contract counts at one or more, while margin
 * and leverage use 0 for off. By the formula in the note, 1 contract at a price of 20,000 and 2
 * dollars a point has a notional of 40,000, which is a leverage of 20 on the default equity of
 * 2,000.
 */
const sizing = () => [
  grid([
    amount('capital', 'Équité initiale', 2000, { step: 0.01, min: 0.01 }),
    amount('quantity', 'Contrats fixes', 1, { min: 1 }),
    amount('maximum', 'Maximum de contrats', 1, { min: 1 }),
    amount('margin', 'Marge/contrat (0 = désactivée)', 0, cents),
    amount('leverage', 'Levier max. (0 = désactivé)', 0, cents),
    amount('fee', 'Frais aller-retour / contrat', 1.27, cents),
    amount('slippage', 'Glissement par exécution · ticks', 1),
    box('scale', 'Ajuster les contrats avec l’équité'),
  ]),
  note(
    'Notionnel = prix × valeur du point × contrats. Le levier est calculé sur l’équité. La marge forme un plafond séparé.',
  ),
];

/**
 * One function serves all candle filters, and `measure` decides the shape. With a default measure,
 * the user picks points or percent and the threshold takes any step. Without one, the threshold is
 * a ratio, captioned with × and entered in hundredths. The field names all start with the filter's
 * `name`, by which `refreshCandleFilters` finds them.
 */
function candleFilter({ name, title, threshold, min, measure, hint }: CandleFilterView) {
  const measures = Object.entries({ points: 'Points', percent: 'Pourcentage (%)' });
  // Both comparisons include the threshold itself: with a threshold of 2, a value of exactly 2
  // meets either one.
  const comparisons = Object.entries({ minimum: 'Au moins (≥)', maximum: 'Au plus (≤)' });
  return group(title, [
    box(`${name}Use`, 'Appliquer le filtre'),
    grid([
      frameChoice(`${name}Frame`, 'Unité de temps'),
      choice(`${name}Bar`, 'Bougie analysée par le filtre', candleStages),
      measure && choice(`${name}Measure`, 'Mesure', measures, measure),
      choice(`${name}Comparison`, 'Critère', comparisons),
      amount(`${name}Threshold`, measure ? 'Seuil' : 'Seuil (×)', threshold, {
        min,
        step: measure ? 'any' : 0.01,
      }),
    ]),
    note(hint),
  ]);
}

/**
 * Lays out one row for each horizon and one column for each bias strength. The boxes of a row
 * share the name `bias-` plus the horizon, so each horizon is read as a list of the strengths that
 * block. A cell shows no text of its own, hence the `aria-label` that names both its row and its
 * column.
 */
function blockingStrengths() {
  const strengths = Object.entries(biasStrengthLabels);
  const row = ([horizon, name]: [string, string]) =>
    html`<tr><th scope="row">${name}</th>${strengths.map(
      ([strength, label]) =>
        html`<td><input type="checkbox" name="bias-${horizon}" value=${strength}
          aria-label="${name} · Biais ${label.toLowerCase()}"></td>`,
    )}</tr>`;
  // The headings come from the same `strengths` array as the cells, which keeps the columns
  // aligned when a strength is added.
  return html`<table class="trade-bias-table" aria-label="Forces du biais bloquantes par horizon">
    <thead><tr><th scope="col">Horizon</th>${strengths.map(([, label]) => html`<th scope="col">${label}</th>`)}</tr></thead>
    <tbody>${Object.entries(horizonLabels).map(row)}</tbody></table>`;
}

/**
 * The technical rules form a fieldset so that the dialog can hide and disable them in one go when
 * entries are triggered by a change of bias. The boxes of the allowed biases use `biasPrefix`,
 * which keeps their names apart from the `bias-` boxes of the blocking strengths further down.
 */
const entries = () => [
  grid(
    choice('side', 'Sens', [
      ['1', 'Long'],
      ['-1', 'Short'],
    ]),
  ),
  html`<fieldset id="bt-technical"><legend>Règles techniques</legend>
    ${note('Choisis la condition, son timeframe et le moment de l’entrée : Current Bar pendant la bougie, ou Next Bar à l’ouverture de la suivante après confirmation du signal. Les conditions ET / OU se lisent de haut en bas, de gauche à droite.')}
    <div id="bt-entry-rules"></div>
    <button type="button" id="bt-add-entry">Ajouter une condition d’entrée</button></fieldset>`,
  fold(
    'Tableau des biais',
    [
      tradeBiasTableMarkup(biasPrefix),
      note('Une entrée doit correspondre à une case cochée dans chaque horizon sélectionné.'),
      box('biasEntryEnabled', 'Déclencher l’entrée au changement vers les biais cochés'),
      note(
        'Le mode par changement de biais utilise les dernières bougies clôturées. Il attend que les biais correspondent après une période où ils ne correspondaient pas. Un biais directionnel est requis dans le sens choisi.',
      ),
    ],
    true,
  ),
  fold('Filtres d’entrée · Biais et bougies', [
    note('Tous les filtres cochés doivent être satisfaits. Une donnée indisponible bloque l’entrée.'),
    note(
      'La bougie en cours est calculée jusqu’au signal. Avec des données OHLCV, chaque barre source apporte son ouverture au début et ses autres valeurs après sa clôture.',
    ),
    candleFilters.map(candleFilter),
    group('Biais du Journal du marché', [
      blockingStrengths(),
      note(
        'Coche les forces qui bloquent une entrée à contre-biais. En range, les deux sens sont permis. Un biais indisponible bloque l’entrée. Sans case cochée, le filtre est désactivé.',
      ),
      note(
        'Le consensus suit les unités activées dans le Journal du marché. Augmente les jours de préchauffage ou fournis davantage d’historique si nécessaire.',
      ),
    ]),
  ]),
];

/**
 * The stop and the target start at 30 points and move in quarter points; the ATR trailing starts
 * switched off by its factor of 0. Unlike the entries, this list gets no starting row from the
 * dialog.
 */
const exits = () => [
  grid([
    amount('stop', 'Stop fixe en points', 30, { step: 0.25 }),
    choice('stopJoin', 'Stop fixe et conditions de sortie', joins),
    amount('target', 'Cible en points', 30, { step: 0.25 }),
    choice('targetJoin', 'Cible et conditions de sortie', joins),
    amount('atrFactor', 'Trailing ATR · multiplicateur', 0, { step: 0.1 }),
    amount('atrLength', 'Période ATR', 14, { min: 1, max: 600 }),
    frameChoice('atrFrame', 'Unité ATR'),
  ]),
  html`<div id="bt-exit-rules"></div>
    <button type="button" id="bt-add-exit">Ajouter une condition de sortie</button>`,
  note(
    'Zéro désactive le stop, la cible ou le trailing correspondant. Avec ET, le seuil et les conditions de sortie doivent être remplis au même moment. Avec OU, le seuil peut fermer le trade seul. Les conditions sont évaluées de gauche à droite.',
  ),
];

/** All fields of the strategy, on their defaults. */
export const strategyMarkup = (): TemplateResult[] => [
  group('Données', data()),
  group('Horaire et durée', hours()),
  group('Capital et contrats · USD', sizing()),
  group('Conditions d’entrée', entries()),
  group('Sorties', exits()),
];
