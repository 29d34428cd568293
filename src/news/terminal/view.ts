/*
 * Turns a finished model into the terminal's tabs, source menu, three columns, badges and status
 * text. It keeps no state: clicks go out through the actions, and the lists change when the owner
 * draws a new model. Filtering and sorting are done by then; only the limit for each column is
 * applied here.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { paintHidden, paintText } from '../../shell/paint';
import type { NewsContext, SourceStatus } from '../model/context';
import { terminalPublicationStamp } from '../model/stamp';
import { newsTones, ratingChip, toneChip } from '../views/chips';
import { consensusText } from '../views/consensus';
import { joined } from '../views/joined';
import { fillChoices } from '../views/options';
import type { NewsTerminalModel, TerminalRow } from './model';
import { newsTerminalCategories, type TerminalCategory, terminalCategoryKeys } from './settings';

/** Finds an element of the terminal by the end of its id, in whichever window it stands. */
export type TerminalLookup = <Kind extends HTMLElement = HTMLElement>(name: string) => Kind;

/** What a click in the lists does. */
export interface TerminalActions {
  /**
   * The trigger is the button of the entry, from which the owner takes the window for the article.
   */
  open(row: TerminalRow, trigger: HTMLElement): void;
  chooseCategory(category: TerminalCategory): void;
}

const columnLabels = { bull: 'Bull · Haussier', bear: 'Bear · Baissier', neutral: 'Neutre' };
/**
 * Left out of an entry's small print; their tabs still exist.
 */
const unnamedGroups: readonly TerminalCategory[] = ['top', 'ndx', 'ndx-top10'];

function entry(row: TerminalRow, place: number, { open }: TerminalActions): TemplateResult {
  const { text, dateTime } = terminalPublicationStamp(row);
  // The order is that of the row's groups, not of the tabs. A row whose groups are all unnamed
  // gets an empty text.
  const groups = row.groups
    .filter(key => !unnamedGroups.includes(key))
    .map(key => newsTerminalCategories[key]);
  // The place counts from 0 and is shown from 1. With no dateTime, nothing removes the attribute
  // instead of leaving it empty.
  return html`<li data-tone=${row.bucket}><button type="button" title="Lire la nouvelle et voir le graphique d’impact"
    aria-haspopup="dialog" aria-controls="economic-event-chart-dialog" @click=${(event: Event) => open(row, event.currentTarget as HTMLElement)}>
    <small>${place + 1}. ${ratingChip(row.rating)} ${toneChip(row.bucket)} ${groups.join(' · ')}</small>
    <strong>${row.headline}</strong>
    <small><time datetime=${dateTime ?? nothing}>${text}</time></small>
    <small>${joined([row.publisher, row.symbols.join(', '), consensusText(row.releaseValues)])}</small>
  </button></li>`;
}

/** Draws the sources on offer, the tabs with their counts and the three columns. */
export function drawLists(find: TerminalLookup, model: NewsTerminalModel, actions: TerminalActions): void {
  const { settings, sourceOptions, counts } = model;
  const source = find<HTMLSelectElement>('source');
  // The colon matters: ibkr, the choice for all relay feeds, stays with the plain options, while
  // ibkr:BZ goes into the labelled group.
  const relayed = sourceOptions.filter(([value]) => value.startsWith('ibkr:'));
  fillChoices(
    source,
    sourceOptions.filter(option => !relayed.includes(option)),
    { label: 'Fournisseurs IBKR', choices: relayed },
  );
  // Done after filling, since a select cannot take a value it has no option for. The model adds
  // the chosen source even when it has no rows.
  if (source.value !== settings.source) source.value = settings.source;

  // The counts ignore the chosen category, so the other tabs keep their numbers when one is
  // pressed.
  const tab = (key: TerminalCategory) =>
    html`<button type="button" aria-pressed=${key === settings.category} @click=${() => actions.chooseCategory(key)}>${newsTerminalCategories[key]} · ${counts[key]}</button>`;
  render(terminalCategoryKeys.map(tab), find('tabs'));

  for (const tone of newsTones) {
    const all = model.byTone[tone];
    // The limit applies to each column apart: 20 allows up to 60 entries in all.
    const shown = settings.limit === 'all' ? all : all.slice(0, settings.limit);
    paintText(find(`${tone}-count`), `${columnLabels[tone]} · ${all.length}`);
    // Keyed by story, so an entry's elements move with it when newer rows push it down. Keys must
    // differ within a column.
    const entries = repeat(
      shown,
      ({ key }) => key,
      (row, place) => entry(row, place, actions),
    );
    render(
      shown.length ? entries : html`<li class="detail">Aucune nouvelle reçue pour ces filtres.</li>`,
      find(tone),
    );
    // Hidden when nothing was cut. With 35 rows and a limit of 20 it shows 20 / 35.
    paintHidden(find(`${tone}-more`), shown.length === all.length);
    paintText(
      find(`${tone}-more`),
      `${shown.length} / ${all.length} affichées · modifier « Afficher » pour voir la suite`,
    );
  }
}

/** Draws the badge of each source. */
export function drawBadges(root: HTMLElement, statuses: readonly SourceStatus[] = []): void {
  // An empty message falls back to the label for the tooltip.
  render(
    statuses.map(
      ({ name, label, state, message }) =>
        html`<span class="news-badge" data-state=${state} title=${message || label}>${name} · ${label}</span>`,
    ),
    root,
  );
}

/** What the lists hold, and what they leave out. */
export function terminalStatus(
  { rows, minutes, settings, replay, excludedUnstamped }: NewsTerminalModel,
  context: NewsContext,
): string {
  const { companyCoverage, replayNewsStatus } = context;
  // Parts that do not apply come out as false, 0 or undefined in place of text. Below 60 the
  // window is given in minutes, otherwise in hours, so seven days read 168 h. The coverage label
  // needs both the scope of the chosen category and a source of all or eodhd.
  return joined([
    `${rows.length} nouvelle(s)`,
    `fenêtre glissante ${minutes < 60 ? `${minutes} min` : `${minutes / 60} h`}`,
    settings.sort === 'latest' ? 'dernière publication d’abord' : 'importance décroissante',
    replay && 'Replay',
    replay && replayNewsStatus,
    excludedUnstamped &&
      `${excludedUnstamped} article(s) sans heure de publication : visibles sur 24 h / 7 j`,
    companyCoverage?.scope === settings.category &&
      ['all', 'eodhd'].includes(settings.source) &&
      companyCoverage.label,
  ]);
}
