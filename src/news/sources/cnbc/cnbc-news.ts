/*
 * Collects the headlines shown in the trader's open CNBC tabs and publishes them as news. A poll
 * checks the permission, runs the page reader in the tabs, sanitizes the rows and merges them into
 * a cache, which is also kept in local storage. The buttons switch this on and off, and a restore
 * at the start picks up the stored choice and headlines. All of them share the cache and the on
 * flag, and an aborted read publishes nothing.
 */
import { html } from 'lit-html';
import { untilAborted } from '../../../shell/abortable';
import { originPatterns } from '../../../shell/endpoints';
import { host } from '../../../shell/host';
import { messageOf } from '../../../shell/net/failures';
import { askFor, isAllowed } from '../../../shell/net/permission';
import type { NewsArticle } from '../../types';
import { createPolling } from '../polling';
import { articleHosts, siteAddress } from '../sites';
import { addSourceForm } from '../source-form';
import { createSteadyList, type PublishNews } from '../steady-list';
import { sanitizeCnbcHeadlines, withCnbcItems } from './items';
import { readVisibleCnbcHeadlines } from './tab-reader';

const controls = html`<p class="detail">Connecte-toi sur le site CNBC. Synchroniser reprend les titres affichés dans tes onglets CNBC ouverts, sans lire ton mot de passe. Les articles complets et réservés s’ouvrent sur CNBC avec ta session ; l’extension n’importe pas leur texte intégral.</p>
  <div class="news-source-actions">
    <button type="button" data-cnbc-open>Ouvrir CNBC · connexion abonné</button>
    <button type="button" data-cnbc-sync class="primary">Synchroniser les titres CNBC</button>
    <button type="button" data-cnbc-stop disabled>Arrêter la synchronisation</button>
  </div>
  <p role="status" data-cnbc-status></p>`;

const site = () => ({ origins: originPatterns('cnbc') });

/**
 * A tab without an id is left out, as no script or activation could be aimed at it.
 */
async function cnbcTabs() {
  const tabs = await host().tabs!.query({ url: site().origins });
  return tabs.flatMap(({ id, windowId }) => (id === undefined ? [] : { id, windowId }));
}

/**
 * Gives an empty list for a tab that fails, takes over 10 s or returns no array. A rejection would
 * make the `Promise.all` in `read` fail and lose the other tabs' rows.
 */
async function rowsOf(tabId: number): Promise<unknown[]> {
  // The reader runs inside the page, where this module's imports don't exist, so the accepted
  // hosts travel as an argument.
  const injection = {
    target: { tabId },
    func: readVisibleCnbcHeadlines,
    args: [articleHosts.cnbc] as [string[]],
  };
  try {
    // A frozen tab never answers, and would hold up every later read.
    const [{ result }] = await untilAborted(
      host().scripting!.executeScript(injection),
      AbortSignal.timeout(10_000),
    );
    return Array.isArray(result) ? result : [];
  } catch {
    return [];
  }
}

/**
 * Prefers the first CNBC tab already open to a new one. Activating a tab doesn't bring its window
 * forward, so the window is focused separately, where the browser offers that.
 */
async function showSite(): Promise<void> {
  const { tabs, windows } = host();
  const [open] = await cnbcTabs();
  if (!open) return void (await tabs!.create({ url: `${siteAddress('cnbc')}/pro/` }));
  await tabs!.update(open.id, { active: true });
  if (open.windowId !== undefined) await windows?.update?.(open.windowId, { focused: true });
}

/** Puts the controls of the CNBC tabs into the news section. Gives the refresher, which reads the tabs when that is due. */
export function setupCnbcNews(section: Element, publish: PublishNews): () => Promise<void> {
  const root = addSourceForm(section, 'CNBC · mon abonnement dans Chrome', controls);
  if (!root) return async () => {};
  const part = (name: string) => root.querySelector<HTMLButtonElement>(`[data-cnbc-${name}]`)!;
  const { local } = host().storage;
  const steady = createSteadyList();
  let cache: readonly NewsArticle[] = [];
  let isOn = false;
  // Set by `sync` and `stop` before they wait for anything, and not set back. A `restore` still
  // waiting for the storage then leaves the trader's newer choice alone.
  let isTouched = false;

  function report(message: string): void {
    part('status').textContent = message;
    part('stop').disabled = !isOn;
  }
  const failed = (error: unknown) => report(`CNBC : ${messageOf(error)}`);

  // Reads five tabs at most. With no tab open it keeps the cache and the published list as they
  // are, and changes just the message.
  async function read(signal: AbortSignal): Promise<void> {
    if (!(await isAllowed(site(), 'refused'))) throw new Error('Autorise CNBC en cliquant sur Synchroniser.');
    const tabs = (await cnbcTabs()).slice(0, 5);
    const rows = await Promise.all(tabs.map(({ id }) => rowsOf(id)));
    // The tabs may have taken up to 10 s, long enough for the trader to stop the synchronisation.
    signal.throwIfAborted();
    if (!tabs.length)
      return report(
        'Synchronisation activée · ouvre un onglet CNBC et connecte-toi à ton abonnement sur le site.',
      );
    const items = sanitizeCnbcHeadlines(rows.flat(), Date.now());
    const next = steady(withCnbcItems(cache, items, Date.now()));
    // Compared by identity: where `steady` gives back the very list of the cache, nothing is
    // written.
    if (next !== cache) await local.set({ cnbcTabHeadlines: next });
    // The write was a wait as well. Without this second check, a read aborted during it would put
    // its titles back into the cache that `stop` has just emptied.
    signal.throwIfAborted();
    cache = next;
    publish(cache);
    report(
      items.length
        ? `${items.length} titre(s) lus dans ${tabs.length} onglet(s) CNBC · mise à jour toutes les 30 s. Les articles réservés s’ouvrent sur CNBC avec ta session.`
        : 'Aucun titre récent lisible dans l’onglet. Ouvre CNBC Actualités ou PRO ; vérifie ta connexion sur le site. Les flux publics restent disponibles.',
    );
  }
  const polling = createPolling({ isOn: () => isOn, spacing: () => 30_000, read, failed });

  async function open(): Promise<void> {
    await showSite();
    report(
      'Connecte-toi directement sur CNBC, puis reviens ici et active la synchronisation. Le mot de passe reste sur CNBC.',
    );
  }

  async function sync(): Promise<void> {
    isTouched = true;
    // Nothing is awaited before this, because browsers show a permission prompt only in answer to
    // a user's action. A refusal leaves `isOn` as it was.
    if (!(await askFor(site(), 'refused'))) return report('L’accès aux onglets CNBC n’a pas été autorisé.');
    isOn = true;
    polling.restart();
    report('Lecture des titres CNBC affichés dans Chrome…');
    await local.set({ cnbcTabSyncEnabled: true });
    await polling.poll();
  }

  // The flag, the cache and the published list change before the storage is awaited, so the titles
  // go away even if the write fails.
  async function stop(): Promise<void> {
    isTouched = true;
    isOn = false;
    polling.restart();
    cache = steady([]);
    publish(cache);
    await local.set({ cnbcTabSyncEnabled: false, cnbcTabHeadlines: [] });
    report('Synchronisation des onglets arrêtée. Ta session CNBC reste ouverte sur le site.');
  }

  async function restore(): Promise<void> {
    const stored = await local.get(['cnbcTabSyncEnabled', 'cnbcTabHeadlines']);
    if (isTouched) return;
    isOn = stored.cnbcTabSyncEnabled === true;
    if (!isOn)
      return report(
        'Flux publics CNBC disponibles. Pour les titres de ton onglet, ouvre CNBC puis active Synchroniser.',
      );
    // Stored headlines pass the same checks as fresh ones, so those that have grown too old since
    // the last session drop out here.
    cache = steady(sanitizeCnbcHeadlines(stored.cnbcTabHeadlines, Date.now()));
    publish(cache);
    report('Synchronisation CNBC activée · vérification des onglets…');
    await polling.poll();
  }

  // The functions' names double as the names of the buttons: `sync` is looked up as
  // `data-cnbc-sync`. Renaming one without the other would make the setup fail.
  for (const [name, action] of Object.entries({ open, sync, stop }))
    part(name).addEventListener('click', () => action().catch(failed));
  restore().catch(failed);
  return polling.poll;
}
