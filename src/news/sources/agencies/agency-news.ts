/*
 * Connects each agency's form to its feed. The access object holds endpoint and secret, the
 * polling calls read while there is access, and read turns an answer into the held headlines and
 * the address for the next request. A new list goes through changed to the publisher, which gets
 * both agencies' items as one list. Connecting, disconnecting or a refused secret empties the list
 * and the cursor, so nothing of one access is carried into another.
 */
import { messageOf } from '../../../shell/net/failures';
import { request } from '../../../shell/net/request';
import { retryAfter } from '../../../shell/net/retry-after';
import { fieldsOf } from '../../../shell/values/records';
import type { NewsArticle } from '../../types';
import { createKeyedAccess } from '../keyed-access';
import { createPolling } from '../polling';
import { fieldOf } from '../source-form';
import { createSteadyList, type PublishNews } from '../steady-list';
import { type AgencyCode, agencies, agencyEndpoint } from './agencies';
import { addAgencyForms } from './forms';
import { agencyPage, withPage } from './page';

const secretKept = 'Secret conservé pour cette session';

/**
 * A refusal may come without JSON, and its status must still reach read; a good answer with broken
 * JSON throws.
 */
async function answerOf(response: Response) {
  const { ok, status, headers } = response;
  const body: unknown = await (ok ? response.json() : response.json().catch(() => undefined));
  return { ok, status, headers, body };
}

function setupAgency(code: AgencyCode, form: HTMLFormElement, changed: () => void) {
  const { service, headers, timeout, secretName } = agencies[code];
  const keys = { settings: `agencyNews${code}`, secret: `agencyNewsSecret${code}` };
  const access = createKeyedAccess<{ endpoint: string }>(service, keys);
  const [addressField, secretField] = [fieldOf(form, 'endpoint'), fieldOf(form, 'secret')];
  const stopButton = form.querySelector<HTMLButtonElement>('[data-agency-stop]')!;
  let items: readonly NewsArticle[] = [];
  // The page to ask for next; while undefined, read takes the saved endpoint. AFP pages carry no
  // next, so for AFP it stays undefined.
  let cursor: string | undefined;

  function report(message: string): void {
    form.querySelector('[data-agency-status]')!.textContent = message;
    stopButton.disabled = !access.current();
  }

  // Uses polling, a const assigned further down, so it may run only once setup has passed that
  // line.
  function startAfresh(placeholder: string): void {
    polling.restart();
    cursor = undefined;
    items = [];
    Object.assign(secretField, { value: '', placeholder });
    changed();
  }

  async function read(signal: AbortSignal): Promise<void> {
    const { settings, secret } = access.current()!;
    const options = { headers: { Accept: 'application/json', ...headers(secret) }, timeout, signal };
    const answer = await request(cursor ?? settings.endpoint, options, answerOf);
    // An answer that comes after an abort must not touch items or cursor, which may by then belong
    // to another connection.
    signal.throwIfAborted();
    const now = Date.now();
    if (answer.status === 401 || answer.status === 403) {
      // Forgetting starts here, but its promise is returned last, so the form shows the refusal
      // without waiting for it.
      const forgotten = access.expire();
      startAfresh('');
      report(`${code} : accès refusé ou jeton expiré. Renouvelle l’accès de ton abonnement.`);
      return forgotten;
    }
    // Stands before the general error branch, which would drop the cursor: after a limit the same
    // page is asked for again.
    if (answer.status === 429) {
      // An expireAt 60 seconds ahead and no delay in the headers give a rest of 60,000 ms. A
      // missing date parses to NaN, which the || below turns into 0.
      const expiry = code === 'AFP' ? Date.parse(String(fieldsOf(answer.body).expireAt)) - now : 0;
      polling.rest(Math.max(retryAfter(answer.headers) ?? 0, expiry || 0));
      return report(`${code} : limite API atteinte. Reprise différée.`);
    }
    if (!answer.ok) {
      // A continuation that AP no longer knows would be refused for ever: the next read starts from the feed again.
      if (answer.status < 500) cursor = undefined;
      return report(`${code} : fil indisponible (HTTP ${answer.status}).`);
    }
    // Throws on an unknown shape before items or cursor change, so the titles held so far stay.
    const page = agencyPage(code, answer.body, now);
    items = withPage(items, page, now);
    // A page without a next leaves the cursor where it is, and the following read asks for the
    // same address again.
    cursor = page.next ?? cursor;
    changed();
    const time = new Date(now).toLocaleTimeString('fr-CA');
    report(`${code} · API connectée · ${items.length} manchette(s) en mémoire · dernière réponse ${time}.`);
  }

  const polling = createPolling({
    isOn: () => access.current() !== undefined,
    spacing: () => 30_000,
    read,
    failed(error) {
      const message = messageOf(error);
      // Messages written for the user are known by their first word; other errors, such as a
      // network failure, get a general text.
      const isOwn = /^(AP|AFP|Réponse|Utilise)/.test(message);
      report(isOwn ? message : `${code} : connexion momentanément indisponible ; titres récents conservés.`);
    },
  });

  async function connect(): Promise<void> {
    const endpoint = agencyEndpoint(code, addressField.value.trim());
    // An empty field means the secret in use, since the field is cleared after each connection and
    // the user may want to change just the address.
    const secret = secretField.value.trim() || access.current()?.secret;
    if (!secret || /\s/.test(secret) || secret.length > 4096)
      throw new Error(`${code} : saisis ${secretName} de ton offre.`);
    if (!(await access.askForSite())) throw new Error(`${code} : accès au domaine refusé.`);
    // Everything that can refuse the input comes before this, so a typing error leaves a running
    // connection alone. The form is reset before the save is awaited, and the first poll waits for
    // the save.
    const saved = access.connect({ endpoint }, secret);
    startAfresh(secretKept);
    report(`${code} : connexion au fil sous abonnement…`);
    await saved;
    await polling.poll();
  }

  async function disconnect(): Promise<void> {
    const saved = access.disconnect();
    startAfresh('');
    report(`${code} : API déconnectée. Les manchettes publiques restent disponibles.`);
    await saved;
  }

  async function restore(): Promise<void> {
    const stored = await access.stored();
    if (!stored) return;
    const { record, secret } = stored;
    if (record?.endpoint) {
      const endpoint = agencyEndpoint(code, String(record.endpoint));
      addressField.value = endpoint;
      // Without the enabled mark, the secret or the site permission, the address still returns to
      // the form but no polling starts.
      const isOn = record.enabled === true && secret && (await access.isSiteAllowed());
      access.restore({ endpoint }, isOn ? secret : undefined);
    }
    if (!access.current())
      return report(`${code} : manchettes publiques indexées ; fil API complet en attente d’accès abonné.`);
    secretField.placeholder = secretKept;
    report(`${code} : connexion au fil sous abonnement…`);
    await polling.poll();
  }

  const act = (action: () => Promise<void>) => (event: Event) => {
    event.preventDefault();
    access.touch();
    action().catch(error => report(messageOf(error)));
  };
  form.addEventListener('submit', act(connect));
  stopButton.addEventListener('click', act(disconnect));
  addEventListener('pagehide', polling.restart);
  restore().catch(() => report(`${code} : configure l’accès API de ton abonnement.`));

  return { poll: polling.poll, items: () => items };
}

/** Puts the forms of AP and AFP into the news section. Gives the refresher, which polls each when it is due. */
export function setupAgencyNews(section: Element, publish: PublishNews): () => Promise<void> {
  const steady = createSteadyList();
  const forms = addAgencyForms(section)?.querySelectorAll('form') ?? [];
  // Reads wires, which is assigned on the next line: setupAgency must not call this synchronously.
  // Its restore awaits the storage first, so that holds.
  const changed = (): void => publish(steady(wires.flatMap(wire => wire.items())));
  const wires = [...forms].map(form => setupAgency(form.dataset.agencyForm as AgencyCode, form, changed));
  return async () => void (await Promise.all(wires.map(wire => wire.poll())));
}
