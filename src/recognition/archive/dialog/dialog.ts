/*
 * Connects the archive dialog to the archive client. Opening it subscribes once to the archive and
 * draws the current state; import and restore both run through update, which locks the form, shows
 * progress and reports the outcome. What the controls show is derived in render from the client's
 * state and the busy flag, so render has to run after either changes.
 */
import { coverageTime, whole } from '../../../shell/formats';
import type { Lookup } from '../../../shell/lookup';
import type { ArchiveClient, ArchiveProgress, ArchiveState } from '../client';
import type { ArchiveZone } from '../types';

type DialogArchive = Pick<
  ArchiveClient,
  | 'startHistoricalPot'
  | 'historicalNqArchive'
  | 'historicalPotStatus'
  | 'importHistoricalNq'
  | 'restoreBuiltInHistoricalNq'
>;

const openers = ['open-nq-archive', 'open-journal-nq-archive', 'open-stats-nq-archive'];

const oddsTexts = {
  pending: 'Recalcul des statistiques par créneau en cours…',
  ready: 'Statistiques par créneau actualisées.',
  error: 'Le recalcul par créneau a échoué. Les données intégrées servent à ces statistiques.',
};

/** Which minutes the active archive holds; empty when there is none. */
function describeArchive({ ready, start, end, count, source, name, warning }: ArchiveState): string {
  // An absent date is parsed as empty text and gives NaN, which the next line turns into no
  // description.
  const [from, to] = [start, end].map(text => Date.parse(text ?? ''));
  if (!ready || !Number.isFinite(from) || !Number.isFinite(to)) return '';
  const owner = source === 'imported' ? name : 'Archive intégrée';
  const span = `du ${coverageTime(from)} au ${coverageTime(to)}, heure de New York.`;
  return [`${owner} · ${whole(count)} bougies d’une minute · ${span}`, warning].filter(Boolean).join(' ');
}

/** Lets the trader import the NQ minute archive and see which one is active. */
export function setupNqArchive(get: Lookup, archive: DialogArchive): void {
  const dialog = get<HTMLDialogElement>('nq-archive-dialog');
  // A page without the dialog gets no listeners at all. Once the dialog exists, the elements below
  // are taken to exist too.
  if (!dialog) return;
  const active = get('nq-archive-active')!;
  const odds = get('nq-archive-session-status')!;
  const form = get<HTMLFormElement>('nq-archive-form')!;
  const files = get<HTMLInputElement>('nq-archive-file')!;
  const zone = get<HTMLSelectElement>('nq-archive-zone')!;
  const submit = get<HTMLButtonElement>('nq-archive-import')!;
  const restore = get<HTMLButtonElement>('nq-archive-restore')!;
  const bar = get<HTMLProgressElement>('nq-archive-progress')!;
  const message = get('nq-archive-message')!;
  let busy = false;
  let observing = false;

  function say(line: HTMLElement, text: string): void {
    // Writes only a text that differs, so repeated renders leave the node alone. An empty text
    // hides the line.
    if (line.textContent !== text) line.textContent = text;
    line.hidden = !text;
  }

  function render(): void {
    const state = archive.historicalNqArchive();
    // Until there is an archive to describe, the client's status takes its place, for example the
    // loading text or an error.
    say(active, describeArchive(state) || archive.historicalPotStatus());
    say(odds, state.sessionOdds ? oddsTexts[state.sessionOdds] : '');
    files.disabled = busy;
    zone.disabled = busy;
    submit.disabled = busy;
    restore.disabled = busy || state.source !== 'imported';
  }

  function open(): void {
    if (!observing) {
      observing = true;
      archive.startHistoricalPot(() => {
        // Changes that come while the dialog is closed are not drawn; open renders before showing
        // it and so catches up.
        if (dialog!.open) render();
      });
    }
    render();
    if (!dialog!.open) dialog!.showModal();
  }

  function showProgress({ message: text, percent }: ArchiveProgress): void {
    if (text) say(message, text);
    // Without a finite percent the value attribute is removed, which makes the bar indeterminate.
    // Setting the value to 0 would show an empty bar instead.
    if (Number.isFinite(percent)) bar.value = Math.min(100, Math.max(0, percent!));
    else bar.removeAttribute('value');
  }

  // Runs one import or restore at a time and never rejects because of run: a failure becomes the
  // message. That is why the callers can discard its promise.
  async function update(
    run: (options: { progress: typeof showProgress }) => Promise<ArchiveState>,
    done: string,
  ): Promise<void> {
    if (busy) return;
    busy = true;
    bar.hidden = false;
    // Carries no percent, so it also clears the value left by an earlier run.
    showProgress({ phase: 'start', message: 'Préparation de l’archive…' });
    render();
    try {
      const { ignored } = await run({ progress: showProgress });
      say(
        message,
        ignored ? `${done} ${whole(ignored)} ligne(s) ignorée(s) : ce ne sont pas des bougies.` : done,
      );
    } catch (error) {
      // An error with an empty message, or a thrown value that is not an Error, falls back to the
      // general text.
      say(message, (error instanceof Error && error.message) || 'Impossible de mettre à jour l’archive.');
    } finally {
      // Must come before render, which would otherwise leave the fields and buttons disabled.
      busy = false;
      bar.hidden = true;
      render();
    }
  }

  // An opener that the page lacks is skipped.
  for (const id of openers) get(id)?.addEventListener('click', open);
  form.addEventListener('submit', event => {
    // Without this the browser would submit the form itself and could close the dialog or leave
    // the page.
    event.preventDefault();
    const file = files.files?.[0];
    if (!file) return;
    void update(async options => {
      const state = await archive.importHistoricalNq(file, zone.value as ArchiveZone, options);
      // Reached only when the import succeeds. After a failure the choice stays, so the trader can
      // retry without picking the file again.
      files.value = '';
      return state;
    }, 'Archive importée et active.');
  });
  // The method is handed over detached from archive, so its implementation must not depend on
  // this.
  restore.addEventListener(
    'click',
    () => void update(archive.restoreBuiltInHistoricalNq, 'Archive intégrée rétablie.'),
  );
}
