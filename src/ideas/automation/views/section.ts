/*
 * Paints the automation's section from the state of the analysis: a status line, a news line, a
 * countdown and a table with one row per horizon. The lines are painted at each call of the
 * drawing function, while the table is rendered again only when its source is another object. A
 * row with an offer has a button that hands this offer to the caller's select function; a row
 * without one tells why.
 */
import { html, render } from 'lit-html';
import { audioNumber as figure } from '../../../journal/formats';
import { missing } from '../../../shell/formats';
import { counted } from '../../../shell/french';
import { $ } from '../../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../../shell/paint';
import { joinParts } from '../../model/formats';
import type { Analysis } from '../analysis';
import { offersOf } from '../offers';
import type { HorizonRow, TradeOffer } from '../types';
import { percent, sideLabel } from './words';

const quietNews =
  'Nouvelles reçues : aucun changement majeur opposé au biais identifié. L’absence de manchette ne garantit pas l’absence d’événement.';

/**
 * Each branch gives six cells, as many as a row without an offer fills, so the columns stay
 * aligned. A closing has no stop, target or frequency to show.
 */
function offerCells(offer: TradeOffer): string[] {
  const terms = [figure(offer.idea.entry), String(offer.quantity)];
  if (offer.action === 'close') return ['Fermeture proposée', ...terms, missing, missing, 'Non applicable'];
  const { idea, simulated, action, validation, sample } = offer;
  return [
    joinParts(' · ', [simulated && 'Simulation', sideLabel(idea.side), action === 'reinforce' && 'Renfort']),
    ...terms,
    figure(idea.stop),
    figure(idea.target),
    `${percent(validation.frequency)} · n=${sample.validation?.entered}`,
  ];
}

function rowView({ minutes, offer, diagnostic }: HorizonRow, select: (offer: TradeOffer) => void) {
  // The diagnostic takes the first cell and five placeholders fill the rest.
  const cells = offer ? offerCells(offer) : [diagnostic ?? 'En attente', ...Array(5).fill(missing)];
  const button = offer && html`<button type="button" @click=${() => select(offer)}>Voir les étapes</button>`;
  return html`<tr data-side=${offer?.idea.side ?? 0}><th scope="row">${minutes} min</th>${cells.map(
    cell => html`<td>${cell}</td>`,
  )}<td>${button}</td></tr>`;
}

/**
 * The order matters: a stopped timer is told before the lack of rows, and one pending row is
 * enough to announce that counting goes on.
 */
function statusText({ state: { settings, rows, simulated }, feedLabel }: Analysis): string {
  if (!settings.enabled) return 'Timer désactivé.';
  if (!rows.length) return 'En attente d’un flux et d’une cotation actifs.';
  const quality = simulated ? 'simulée(s) · aucun ordre autorisé' : 'admissible(s)';
  const progress = rows.some(({ pending }) => pending)
    ? 'calculs historiques en cours'
    : 'calibrage avant 2024 et contrôle séparé depuis 2024';
  return `${offersOf(rows).length} proposition(s) ${quality} · ${progress} · ${feedLabel()}. Les renforts et fermetures restent des propositions à valider sur le ticket.`;
}

/** Writes when the next analysis comes. */
export function drawTimer({ state: { settings, dueAt }, now }: Analysis): void {
  // Rounded up, so 29.2 seconds left show as 30, and an overdue analysis shows 0. Without a
  // present time the due time stands in for it, which gives 0 too.
  const seconds = Math.max(0, Math.ceil((dueAt - (now() ?? dueAt)) / 1000));
  const running = `Timer · prochaine analyse dans ${seconds} s · ${counted(settings.horizons.length, 'horizon')}`;
  paintText($('bias-auto-timer-status')!, settings.enabled ? running : 'Timer arrêté');
}

/** Gives the drawing of the section's lines and table. A `problem` of the form stands in place of the status. */
export function createSectionView(
  analysis: Analysis,
  select: (offer: TradeOffer) => void,
): (problem?: string) => void {
  // The rows or settings last rendered, kept between calls by the returned function.
  let drawn: unknown;
  return problem => {
    const { settings, rows, news } = analysis.state;
    paintText($('bias-auto-status')!, problem ?? statusText(analysis));
    const line = $('bias-auto-news')!;
    paintText(line, news?.text ?? quietNews);
    paintAttribute(line, 'data-state', news ? (news.confirmed ? 'confirmed' : 'watch') : 'quiet');
    paintHidden($('bias-auto-news-focus')!, !news);

    const source = rows.length ? rows : settings;
    // Compared by identity: rows or settings changed in place would not be redrawn, so a change
    // has to come as a new array or object.
    if (source === drawn) return;
    drawn = source;
    // Before the first rows, each horizon of the settings gets a waiting line. The settings are
    // then the source, so new ones redraw these lines.
    const shown = rows.length ? rows : settings.horizons.map(minutes => ({ minutes }));
    render(
      shown.map(row => rowView(row, select)),
      $('bias-auto-rows')!,
    );
  };
}
