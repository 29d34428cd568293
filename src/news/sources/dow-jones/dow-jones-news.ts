/*
 * Asks the Dow Jones search API for headlines, at the interval and with the Bearer token that the
 * trader gave. The search is typed into the form or imported from a Postman collection; connecting
 * hands it to the keyed access together with the token, and each poll then sends it, judges the
 * status and publishes the headlines. `access.current()` is the state that they share: it tells
 * the polling whether it is on, and the stop button whether there is anything to stop.
 */
import { messageOf } from '../../../shell/net/failures';
import { request } from '../../../shell/net/request';
import { retryAfter } from '../../../shell/net/retry-after';
import { fieldsOf } from '../../../shell/values/records';
import { createKeyedAccess } from '../keyed-access';
import { createPolling } from '../polling';
import { fieldOf } from '../source-form';
import { createSteadyList, type PublishNews } from '../steady-list';
import { importDowJonesRequest } from './collection';
import { addDowJonesForm } from './form';
import { dowJonesHeadlines } from './headlines';
import { type DowJonesSearch, mappingNames, readSearch } from './search';

/**
 * 5,242,880: bytes for an imported file, but UTF-16 units for the text of an answer.
 */
const largest = 5 * 1024 * 1024;
/**
 * The fields that `fill` may write. Other entries of a stored record or an import are passed over.
 */
const fieldNames = ['endpoint', 'method', 'body', 'accept', 'interval', ...mappingNames];
/**
 * A status listed here does more than choose a message: `read` also disconnects on it.
 */
const refusals: Record<number, string> = {
  401: 'Jeton refusé ou expiré (401). Renouvelle le Bearer token dans ton espace Dow Jones.',
  403: 'Droits API insuffisants (403). Fais activer Newswires pour ce compte de service.',
};

/**
 * The body and its content type go with POST alone, since fetch rejects a GET that has a body. The
 * text of a failed answer isn't read and comes back empty, so the status must be judged before the
 * text is parsed.
 */
function ask({ endpoint, method, body, accept }: DowJonesSearch, token: string, signal: AbortSignal) {
  const isPost = method === 'POST';
  const headers = {
    Authorization: `Bearer ${token}`,
    Accept: accept,
    ...(isPost && { 'Content-Type': 'application/json' }),
  };
  return request(
    endpoint,
    { method, headers, ...(isPost && { body }), timeout: 10_000, signal },
    async answer => ({
      answer,
      text: answer.ok ? await answer.text() : '',
    }),
  );
}

/** What the trader reads of a failure: the browser's own words are English. */
function explain(error: unknown, notJson: string): string {
  // `JSON.parse` throws a SyntaxError for an answer, a request body or a file alike, so the caller
  // supplies the words that fit. A TypeError is what fetch throws when the network fails.
  if (error instanceof SyntaxError) return notJson;
  return error instanceof TypeError
    ? 'Dow Jones est injoignable ; titres récents conservés.'
    : messageOf(error);
}

/** Puts the form of Dow Jones Newswires into the news section. Gives the refresher, which asks when that is due. */
export function setupDowJonesNews(section: Element, publish: PublishNews): () => Promise<void> {
  const root = addDowJonesForm(section);
  if (!root) return async () => {};
  const form = root.querySelector('form')!;
  const fileField = root.querySelector<HTMLInputElement>('[data-dowjones-import]')!;
  const stopButton = form.querySelector<HTMLButtonElement>('[data-dowjones-stop]')!;
  const tokenField = fieldOf(form, 'token');
  const keys = { settings: 'dowJonesNewsConfiguration', secret: 'dowJonesNewsBearer' };
  const access = createKeyedAccess<DowJonesSearch>('dowJones', keys);
  const steady = createSteadyList();
  const typedSearch = () => readSearch(name => fieldOf(form, name).value);

  // Also brings the stop button in line with the connection, so it has to be called after `access`
  // has changed, not before.
  function report(message: string): void {
    form.querySelector('[data-dowjones-status]')!.textContent = message;
    stopButton.disabled = !access.current();
  }

  function fill(values: Record<string, unknown>): void {
    for (const name of fieldNames)
      if (values[name] !== undefined) fieldOf(form, name).value = String(values[name]);
  }

  async function read(signal: AbortSignal): Promise<void> {
    // Counts on being polled only while `isOn` holds. Settings and token are taken together before
    // the first wait, so one request can't mix those of two connections.
    const { settings, secret } = access.current()!;
    if (!(await access.isSiteAllowed()))
      throw new Error('Autorise le domaine Dow Jones en cliquant sur Connecter.');
    const { answer, text } = await ask(settings, secret, signal);
    // Comes before the status is judged: a late 401 for an old token must not disconnect the newer
    // connection.
    signal.throwIfAborted();
    if (refusals[answer.status]) {
      // Ends the connection, as the same token would be refused again. The titles already
      // published stay.
      await access.disconnect();
      throw new Error(refusals[answer.status]);
    }
    if (answer.status === 429) {
      // The pause comes from the answer's own headers, in place of the usual interval.
      polling.rest(retryAfter(answer.headers));
      throw new Error('Quota API atteint (429). Reprise après le délai demandé par Dow Jones.');
    }
    if (!answer.ok)
      throw new Error(
        `Recherche Newswires refusée (HTTP ${answer.status}). Vérifie URL, requête et droits API.`,
      );
    if (text.length > largest)
      throw new Error('Réponse trop volumineuse. Réduis la taille de page dans la requête.');
    const items = dowJonesHeadlines(JSON.parse(text), settings.mapping, Date.now());
    publish(steady(items));
    report(
      `API accessible · ${items.length} titre(s) récent(s) reçus · actualisation ${settings.interval} s. Les paramètres et droits doivent correspondre à ton contrat.`,
    );
  }

  const polling = createPolling({
    isOn: () => access.current() !== undefined,
    // The interval is in seconds and the polling counts in milliseconds: 30 becomes 30,000.
    spacing: () => access.current()!.settings.interval * 1000,
    read,
    failed: error =>
      report(
        explain(error, 'La réponse n’est pas du JSON valide. Vérifie l’URL, l’en-tête Accept et la requête.'),
      ),
  });

  // Checks the search and the token before asking for the site. All of that runs without a wait,
  // so the permission prompt still belongs to the trader's click.
  async function connect(): Promise<void> {
    if (polling.isBusy() || !form.reportValidity()) return;
    const search = typedSearch();
    // An empty field stands for the token in use, so the search can be changed without typing the
    // token again.
    const token = tokenField.value.trim() || access.current()?.secret || '';
    if (!/^\S{16,20000}$/.test(token))
      throw new Error('Renseigne le Bearer token obtenu avec tes accès Dow Jones API.');
    if (!(await access.askForSite())) throw new Error('Le domaine API Dow Jones n’a pas été autorisé.');
    polling.restart();
    // Not awaited at once, so that the token leaves the form and the message appears without
    // delay. The wait comes before the poll, so a failed save is reported and no request is sent.
    const saved = access.connect(search, token);
    tokenField.value = '';
    report('Vérification des droits et lecture du flux Dow Jones…');
    await saved;
    await polling.poll();
  }

  // Empties the field and the published list before waiting for the storage, so both are gone even
  // if that fails.
  async function disconnect(): Promise<void> {
    polling.restart();
    const saved = access.disconnect();
    tokenField.value = '';
    publish(steady([]));
    await saved;
    report('Dow Jones déconnecté · jeton effacé de cette session Chrome.');
  }

  async function importFile(): Promise<void> {
    const file = fileField.files?.[0];
    if (!file) return;
    // Browsers fire no change event when the same file is chosen twice in a row; emptying the
    // field lets a corrected file be imported again.
    fileField.value = '';
    if (file.size > largest) throw new Error('La collection dépasse 5 Mo.');
    // Fills the form and nothing more: the request is used once the trader submits it.
    fill(importDowJonesRequest(JSON.parse(await file.text())));
    report(
      'Requête importée. Vérifie le mapping de réponse et renseigne le jeton. Aucun appel API n’a été envoyé.',
    );
  }

  async function restore(): Promise<void> {
    const { record, secret } = (await access.stored()) ?? {};
    if (!record) return;
    // The stored mapping is a record of its own, while the form has one field for each of its
    // names, so it is spread out next to the other settings.
    fill({ ...record, ...fieldsOf(record.mapping) });
    // The settings are read back from the form, so stored ones pass the same checks as typed ones.
    // The token is handed on only if the connection was left enabled.
    access.restore(typedSearch(), record.enabled === true ? secret : undefined);
    report(
      access.current()
        ? 'Paramètres Dow Jones restaurés pour cette session Chrome…'
        : 'Paramètres restaurés. Renseigne ton jeton pour vérifier l’accès Newswires.',
    );
    await polling.poll();
  }

  // Wraps an action as an event handler. It stops the browser from submitting the form itself, and
  // shows a failure in the status line; `notJson` is the text for input that can't be parsed.
  const act =
    (action: () => Promise<void>, notJson = '') =>
    (event: Event) => {
      event.preventDefault();
      access.touch();
      action().catch(error => report(explain(error, notJson)));
    };
  form.addEventListener('submit', act(connect, 'Le corps de requête doit être du JSON valide.'));
  stopButton.addEventListener('click', act(disconnect));
  fileField.addEventListener(
    'change',
    act(importFile, 'La collection ou son corps de requête n’est pas du JSON valide.'),
  );
  addEventListener('pagehide', polling.restart);
  // A stored search that no longer passes leaves the wire as it starts: not connected.
  restore().catch(() => {});
  return polling.poll;
}
