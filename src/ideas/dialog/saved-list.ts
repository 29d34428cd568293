/*
 * Shows the stored ideas and lets the trader save, remove and reopen them. Clicks go through
 * store, which allows one write at a time and calls changed when the lock closes and opens; the
 * dialog is expected to answer by calling the returned painter. The list is a shared value, so
 * changes are functions of its current content and not of what was drawn.
 */
import { html, render } from 'lit-html';
import { formatElapsed } from '../../journal/statistics/elapsed';
import { number } from '../../shell/formats';
import { counted } from '../../shell/french';
import type { StorageArea } from '../../shell/host';
import type { Lookup } from '../../shell/lookup';
import { paintDisabled, paintHidden } from '../../shell/paint';
import { createSharedValue } from '../../shell/shared-value';
import { sameIdea, sideWord, storedIdeas } from '../model/idea';
import type { StoredIdea, TypedIdea } from '../model/types';

/** What the saved list needs of the dialog. */
export interface SavedListNeeds {
  storage: StorageArea;
  analysed(): TypedIdea | undefined;
  reopen(idea: StoredIdea): void;
  failed(message: string): void;
  changed(): void;
}

/**
 * An idea without a duration is described by its number of bars, counted as 0 when that is missing
 * too.
 */
function describe({ side, symbol, entry, stop, target, durationMs, bars }: StoredIdea): string {
  const horizon = durationMs === undefined ? counted(bars ?? 0, 'bougie') : formatElapsed(durationMs);
  return `${sideWord(side)} ${symbol} · ${number(entry)} · SL ${number(stop)} · TP ${number(target)} · ${horizon}`;
}

/** The ideas that the trader keeps, shared by all his windows. Gives what draws them for the shown contract. */
export function createSavedList(get: Lookup, { storage, analysed, reopen, failed, changed }: SavedListNeeds) {
  const [section, list] = [get('trade-ideas-saved')!, get('trade-ideas-list')!];
  const save = get<HTMLButtonElement>('trade-idea-save')!;
  const saved = createSharedValue(storage, 'tradeIdeas', storedIdeas, changed);
  // False until the list has loaded, and again during each write.
  let canWrite = false;
  let drawn: readonly unknown[] = [];

  function allowWriting(allowed: boolean): void {
    canWrite = allowed;
    changed();
  }

  // A click during a write is dropped. A failed write is reported and caught here, so the lock
  // opens again in either case.
  async function store(change: (ideas: StoredIdea[]) => StoredIdea[]): Promise<void> {
    if (!canWrite) return;
    allowWriting(false);
    await saved
      .commit(change)
      .catch(() => failed('Impossible d’enregistrer la liste des idées sur cet appareil.'));
    allowWriting(true);
  }

  function row(idea: StoredIdea, isShown: boolean) {
    const text = describe(idea);
    const title = isShown
      ? 'Analyser à nouveau avec la cotation actuelle'
      : 'Sélectionne ce contrat pour rouvrir l’idée.';
    // Removes by id from the list as it stands at the write, so other ideas added meanwhile stay.
    const remove = () => store(ideas => ideas.filter(({ id }) => id !== idea.id));
    return html`<li>
      <button type="button" title=${title} ?disabled=${!isShown} @click=${() => reopen(idea)}>${text}</button>
      <button type="button" aria-label=${`Supprimer ${text}`} ?disabled=${!canWrite} @click=${remove}>Supprimer</button>
    </li>`;
  }

  save.addEventListener('click', () => {
    const idea = analysed();
    if (!idea) return;
    // Leaves entryNow out of what is stored.
    const { entryNow: _, ...storable } = idea;
    const entry = { id: crypto.randomUUID(), ...storable };
    // The test for duplicates runs inside the change, against the list being written: an equal
    // idea saved meanwhile leaves the list as it is. New ideas go to the front.
    void store(ideas => (ideas.some(other => sameIdea(other, entry)) ? ideas : [entry, ...ideas]));
  });
  // After a failed load writing stays locked, so a list that was never read can't be overwritten.
  saved.load().then(
    () => allowWriting(true),
    () => {},
  );

  return (contract: string | undefined): void => {
    const [ideas, idea] = [saved.value, analysed()];
    // Painted on every call, ahead of the early return below, because the analysed idea can change
    // while the list doesn't.
    paintDisabled(save, !canWrite || !idea || ideas.some(other => sameIdea(other, idea)));
    const shown = [contract, canWrite, ideas];
    // Compares by identity. On the first call drawn is empty, and canWrite, being a boolean, never
    // equals undefined, so the list is drawn.
    if (shown.every((value, place) => value === drawn[place])) return;
    drawn = shown;
    paintHidden(section, !ideas.length);
    render(
      ideas.map(one => row(one, one.contract === contract)),
      list,
    );
  };
}
