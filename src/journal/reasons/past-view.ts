import { moment } from '../../shell/formats';
import type { FocusLayers } from '../chart/focus';
import { isTime } from './stored-values';
import type { JournalTradeReason, LogScope, PastProposal } from './types';

/** A past proposal as the panel shows it. */
export interface PastView {
  entry: PastProposal;
  /** What opened it gets the focus back. */
  trigger: HTMLElement;
  /** Ids of the ticked reasons. */
  selected: ReadonlySet<string>;
  /** Reasons made from closed bars, where none were recorded; absent while they are being loaded. */
  rebuilt?: { reasons?: readonly JournalTradeReason[] };
}

const dateTime = moment({ dateStyle: 'short', timeStyle: 'medium' });
const scopeFields = ['instrument', 'mode', 'session'] as const;

/** Whether two log entries or markets belong together. */
export const isSameScope = (first: LogScope, second: LogScope | undefined): boolean =>
  scopeFields.every(field => first[field] === second?.[field]);

/** Whether two records tell the same proposal. */
export const isSameProposal = (first: PastProposal, second: PastProposal | undefined): boolean =>
  first.id === second?.id && first.start === second.start && isSameScope(first, second);

/** The reasons of a proposal: those that were recorded, else those that were rebuilt. */
export function pastReasons({ entry, rebuilt }: PastView): readonly JournalTradeReason[] {
  return entry.reasons?.length ? entry.reasons : (rebuilt?.reasons ?? []);
}

/** The time up to which the reasons of a proposal know the market. */
function knownAt({ entry }: PastView): number {
  const { start, reasons, reasonsAt } = entry;
  return reasons?.length && isTime(reasonsAt) && reasonsAt > start ? reasonsAt : start;
}

/** The pictures of the ticked reasons; one that can't be drawn gives a caption. */
export function pastFocus(view: PastView): FocusLayers | undefined {
  const asOf = knownAt(view);
  const chosen = pastReasons(view).filter(({ id }) => view.selected.has(id));
  if (!chosen.length) return undefined;
  const layers = chosen.map(
    ({ visual, label, side }) => visual ?? { argumentCaption: { label, side, time: asOf } },
  );
  return { asOf, layers };
}

/** Says where the reasons come from, or why there are none. */
export function pastStatus(view: PastView, count: string): string {
  const { entry, rebuilt } = view;
  if (!pastReasons(view).length) {
    if (rebuilt && !rebuilt.reasons) return 'Chargement des bougies historiques…';
    return `Arguments non enregistrés${rebuilt ? ' · historique insuffisant' : ''}.`;
  }
  const asOf = knownAt(view);
  let source: string | undefined;
  if (!entry.reasons?.length)
    source = `Analyse technique recalculée sur bougies clôturées · ${dateTime(entry.start)} (NY)`;
  else if (asOf > entry.start) source = `Arguments enregistrés le ${dateTime(asOf)} (NY)`;
  return [source, count].filter(Boolean).join(' · ');
}
