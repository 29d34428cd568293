/*
 * Turns a news row or a list of publication cards into lit-html templates for the banner. It keeps
 * no state: clicks go out through the callbacks it is given, and the caller renders again when
 * something changes. Titles and figures are bound as values, so lit-html shows markup in them as
 * plain text.
 */
import { html, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { frenchFigures, valuesWithUnit } from '../../calendar-macro/calendar/values';
import { newsClock, number } from '../../shell/formats';
import type { PublicationCard } from '../chart-economic-alerts';
import { ratingChip, toneChip } from '../views/chips';
import { consensusText } from '../views/consensus';
import { joined } from '../views/joined';
import type { LiveNewsRow } from './live-news';

/** What the buttons of a headline do; an arrow without an action is disabled. */
export interface HeadlineActions {
  /**
   * Gets only the text joined at the click; the caller has to add the row it belongs to.
   */
  open(details: string): void;
  older?(): void;
  newer?(): void;
  dismiss(): void;
}

/** What happened: of a publication that is its figure. */
function headlineOf(row: LiveNewsRow): string {
  if (row.kind !== 'macro') return row.title;
  // The values come as consensus, previous, actual, so index 2 is the result, as in "USD · CPI m/m
  // : 0.5 %".
  return `${joined([row.currency, row.title])} : ${valuesWithUnit(row)[2]}`;
}

/** One headline with its arrows. */
export function bannerHeadline(
  row: LiveNewsRow,
  { open, older, newer, dismiss }: HeadlineActions,
): TemplateResult {
  const { importance, time, updatedAt, sentimentPolarity, releaseValues } = row;
  const title = headlineOf(row);
  // Used twice: as the hover text, and as the last part of the details that a click hands to
  // `open`.
  const tooltip = [
    title,
    `Importance estimée : ${importance.stars}/5`,
    importance.reasons.join(' · '),
    row.directionReason,
    'Cliquer pour analyser l’impact sur le graphique.',
  ].join('\n');
  // A part that doesn't apply is `false`, and `joined` has to leave it out. Without an `updatedAt`
  // the comparison is false, so no update time appears.
  const facts = joined([
    `${newsClock(time)} NY`,
    row.timeBasis === 'first-seen' && 'première collecte',
    row.source,
    consensusText(releaseValues),
    Number.isFinite(sentimentPolarity) && `sentiment ${number(sentimentPolarity)} / ±1`,
    updatedAt! > time && `MAJ ${newsClock(updatedAt)} NY`,
  ]);
  // At either end of the rows the walking action is undefined: that disables the arrow and leaves
  // it without a listener.
  return html`<button type="button" class="live-news-item" title=${tooltip} @click=${() => open(joined([row.details, row.summary, tooltip], '\n'))}>
      <strong aria-live="polite">${title}</strong>
      <small>${toneChip(row.tone)} ${ratingChip(importance)} · ${facts}</small>
    </button>
    <div role="group" aria-label="Navigation des nouvelles">
      <button type="button" aria-label="Nouvelle précédente" title="Nouvelle précédente (plus ancienne)" ?disabled=${!older} @click=${older}>←</button>
      <button type="button" aria-label="Nouvelle suivante" title="Nouvelle suivante (plus récente)" ?disabled=${!newer} @click=${newer}>→</button>
      <button type="button" aria-label="Masquer cette nouvelle" title="Masquer cette nouvelle" @click=${dismiss}>×</button>
    </div>`;
}

function card(publication: PublicationCard, open: (card: PublicationCard) => void): TemplateResult {
  const { currency, status, meta, phase } = publication;
  const title = `${currency} · ${publication.title}`;
  // `map` also passes an index and the array, so a second parameter added to frenchFigures would
  // receive the index.
  const [consensus, previous, actual] = [publication.consensus, publication.previous, publication.actual].map(
    frenchFigures,
  );
  const values = `Consensus ${consensus} · Précédent ${previous} · Résultat ${actual}`;
  // The status counts down, so its live region is off; only the result is polite, and a screen
  // reader isn't made to read out each second.
  return html`<button type="button" class="live-news-item" data-phase=${phase} @click=${() => open(publication)}
    title=${[title, status, values, meta, 'Ouvrir le calendrier économique.'].join('\n')}>
    <small class="live-news-status" aria-live="off">${status}</small>
    <strong>${title}</strong>
    <span>Consensus <b>${consensus}</b> · Précédent <b>${previous}</b> · Résultat <b aria-live="polite">${actual}</b></span>
    <small>${meta}</small>
  </button>`;
}

/** The cards of the publications that are due. */
export function bannerCards(
  cards: readonly PublicationCard[],
  open: (card: PublicationCard) => void,
  dismiss: () => void,
): TemplateResult {
  // Keyed by the reminder's id, not by `key`, which changes with the result: the same button is
  // then updated in place, and its live region can announce the figure. The ids must be unique in
  // the list.
  return html`<div class="live-news-cards">${repeat(
    cards,
    ({ alertId }) => alertId,
    one => card(one, open),
  )}</div>
    <button type="button" aria-label="Masquer ces alertes sur le graphique" @click=${dismiss}>×</button>`;
}
