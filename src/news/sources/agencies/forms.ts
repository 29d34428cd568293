/*
 * Builds the two agency forms and puts them, under one introduction, into the news section. The
 * markup is also the contract with the code that runs the forms: it finds them by
 * data-agency-form, reads the fields named endpoint and secret, and writes to the elements marked
 * data-agency-stop and data-agency-status.
 */
import { html } from 'lit-html';
import { endpoints } from '../../../shell/endpoints';
import { newsSites } from '../sites';
import { addSourceForm, siteLink } from '../source-form';
import { type AgencyCode, agencies } from './agencies';

/**
 * Has the same keys as agencies, so one code picks both the wording and the technical facts of a
 * form.
 */
const texts = {
  AP: {
    heading: 'Associated Press · AP Media API',
    address: 'URL du fil AP',
    secret: 'Clé API AP',
    hint: 'x-api-key de ton abonnement',
    connect: 'Connecter AP',
    stop: 'Déconnecter AP',
    site: 'AP Newsroom',
  },
  AFP: {
    heading: 'Agence France-Presse · AFP API',
    address: 'URL de recherche AFP',
    secret: 'Bearer token AFP',
    hint: 'Jeton de ton abonnement AFP API',
    connect: 'Connecter AFP',
    stop: 'Déconnecter AFP',
    site: 'AFP News',
  },
};

function agencyForm(code: AgencyCode) {
  const { service, firstPath } = agencies[code];
  const { heading, address, secret, hint, connect, stop, site } = texts[code];
  // The address is required and starts with the agency's default feed. The secret is not, because
  // an empty field stands for the one already in use. The connect button has no type and so
  // submits the form; the stop button needs type="button" so as not to, and stays disabled until
  // there is access.
  return html`<form data-agency-form=${code}>
    <h4>${heading}</h4>
    <div class="news-source-fields">
      <label>${address} <input name="endpoint" type="url" required value=${endpoints[service].url + firstPath}></label>
      <label>${secret} <input name="secret" type="password" autocomplete="off" placeholder=${hint}></label>
    </div>
    <div class="news-source-actions">
      <button class="primary">${connect}</button>
      <button type="button" data-agency-stop disabled>${stop}</button>
      ${siteLink(newsSites[service], site)}
    </div>
    <p role="status" data-agency-status>${code} : titres publics indexés ; API non connectée.</p>
  </form>`;
}

/** Adds the forms of both agencies to the news section. */
export const addAgencyForms = (section: Element): HTMLElement | undefined =>
  addSourceForm(
    section,
    'Associated Press (AP) et AFP · fils de presse',
    html`<p class="detail">Les deux agences figurent dans le menu Source. Leurs titres publics sont recherchés par
        Google Actualités sur leurs propres sites et ne donnent pas tout le fil. Le fil professionnel demande l’accès API
        de ton abonnement. Seuls les titres et les heures sont repris ; les liens de téléchargement des articles ne sont
        pas suivis. Les secrets restent dans la session du navigateur.</p>
      ${agencyForm('AP')}${agencyForm('AFP')}`,
  );
