import { html } from 'lit-html';
import { newsSites } from '../sites';
import { addSourceForm, siteLink } from '../source-form';

/** Adds the form of Dow Jones Newswires to the news section. */
export const addDowJonesForm = (section: Element): HTMLElement | undefined =>
  addSourceForm(
    section,
    'Dow Jones Newswires · connexion API',
    html`<p class="detail">Renseigne les paramètres fournis avec ton accès Newswires API. La requête et le mapping doivent correspondre à ta documentation ; aucun point d’accès n’est présumé. Le jeton reste dans cette session Chrome et n’est pas ajouté aux fichiers du logiciel.</p>
      <div class="news-source-actions">
        ${siteLink(newsSites.dowJonesPortal, 'Portail développeur Dow Jones')}
        ${siteLink(newsSites.dowJonesCollection, 'Collection Newswires Real Time API')}
      </div>
      <div class="news-source-fields">
        <label>Importer la requête de contenu Postman (.json) <input type="file" accept=".json,application/json" data-dowjones-import></label>
      </div>
      <form data-dowjones-form>
        <div class="news-source-fields">
          <label>URL de recherche Dow Jones <input name="endpoint" type="url" required placeholder="URL fournie par Dow Jones"></label>
          <label>Méthode <select name="method"><option>POST</option><option>GET</option></select></label>
          <label>Bearer token <input name="token" type="password" autocomplete="off"></label>
          <label>Accept <input name="accept" value="application/json" maxlength="150" required></label>
          <label>Actualisation (secondes) <input name="interval" type="number" value="60" min="15" max="3600" required></label>
          <label>Corps JSON de la requête officielle <textarea name="body" rows="3" spellcheck="false">{}</textarea></label>
        </div>
        <details open>
          <summary>Mapping de la réponse JSON · selon l’exemple de ton API</summary>
          <div class="news-source-fields">
            <label>Liste de résultats <input name="rows" value="data" placeholder="Exemple : data"></label>
            <label>Champ du titre <input name="title" required placeholder="Exemple : attributes.title"></label>
            <label>Champ de la date ISO <input name="date" required placeholder="Exemple : attributes.publication_date"></label>
            <label>Champ identifiant <input name="id" value="id"></label>
            <label>Lien web (facultatif) <input name="link" placeholder="Champ contenant le lien de lecture"></label>
          </div>
        </details>
        <div class="news-source-actions">
          <button class="primary">Connecter et tester Dow Jones</button>
          <button type="button" data-dowjones-stop disabled>Déconnecter / effacer le jeton</button>
        </div>
        <p role="status" data-dowjones-status>Connexion à préparer · l’abonnement API et ses paramètres sont nécessaires. Aucun accès Dow Jones n’est connecté.</p>
      </form>`,
  );
