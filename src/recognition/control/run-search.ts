/*
 * Runs one search against the archive and writes its progress, result or failure into the state.
 * The controller in `state.search` is the right to write: once another search or a stop has taken
 * it away, late answers and errors are dropped without a repaint.
 */
import { counted } from '../../shell/french';
import type { RecognitionQuery, RecognitionResult, RecognitionSnapshot } from '../search/types';
import { dropResult, type Found, type RecognitionState } from './state';

/** Runs one search; it rejects when the signal aborts. */
export type SearchRequest = (
  query: RecognitionQuery,
  progress: (fraction: number) => void,
  signal: AbortSignal,
) => Promise<RecognitionResult>;

const timeLimit = 180_000;

function resultStatus({ scanned, coverage, matches, enough }: RecognitionResult, note?: string): string {
  // An empty list of matches overrides this wording further down, even when `enough` is set.
  const found = enough
    ? 'Analogues historiques affichés'
    : 'Trajets illustratifs, probabilités non chiffrées';
  return (
    `${note ? `${note} ` : ''}${counted(scanned, 'fenêtre admissible parcourue')} · ` +
    `${coverage.start.slice(0, 10)} au ${coverage.end.slice(0, 10)} · ` +
    `${matches.length ? found : 'Aucun analogue compatible'}. ` +
    'Trait jaune : forme actuelle; bougies vertes / rouges après la séparation : suite historique réellement observée, normalisée.'
  );
}

/** Searches a shape in place of any running search. Only the search that the state holds may write to it. */
export async function runSearch(
  state: RecognitionState,
  { snapshot, subject }: { snapshot: RecognitionSnapshot; subject: Found['subject'] },
  { request, changed }: { request: SearchRequest; changed(): void },
): Promise<void> {
  // Also aborts the search before this one, so it must run before the new controller is put in the
  // state.
  dropResult(state);
  const search = new AbortController();
  state.search = search;
  const report = (status: string) => {
    if (state.search !== search) return;
    state.status = status;
    changed();
  };
  report('Recherche des formes similaires dans l’archive NQ active…');
  // After 180,000 ms, or three minutes, the search aborts but still holds its place in the state,
  // so the catch below reports it as cancelled. `stopSearch` clears that place and ends it
  // silently.
  const timer = setTimeout(() => search.abort(), timeLimit);
  const { horizon, sameSession } = state.settings;
  try {
    const result = await request(
      { ...snapshot, horizon, sameSession },
      fraction => report(`Comparaison des formes · ${Math.floor(fraction * 100)} %`),
      search.signal,
    );
    if (state.search !== search) return;
    state.status = resultStatus(result, snapshot.snapshotNote);
    const { status, isProvisional } = state;
    state.current = { result, subject, frame: snapshot.frameKey, status, isProvisional };
    // A file's result is left out, so `live` keeps the last one of the chart.
    if (state.source === 'chart') state.live = state.current;
  } catch (error) {
    if (state.search !== search) return;
    state.status = search.signal.aborted ? 'Recherche annulée.' : (error as Error).message;
  } finally {
    clearTimeout(timer);
  }
  state.search = undefined;
  changed();
}
