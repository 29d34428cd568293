import { decimal } from '../../shell/formats';
import type { NqStudyPattern, StudyState } from './types';

const stateLabels: Record<StudyState, string> = {
  provisional: 'Franchissement en cours',
  pending: 'Réintégration à confirmer',
  'same-bar': 'Réintégration à la même clôture',
  delayed: 'Réintégration confirmée',
  held: 'Deux clôtures au-delà',
  unresolved: 'Issue indéterminée',
  testing: 'Test en cours',
  rejected: 'Rejet confirmé',
  broken: 'Niveau franchi en clôture',
  unconfirmed: 'Réaction non confirmée',
  confirmed: 'Repli confirmé',
};

const confirming: Record<NqStudyPattern['setup'], readonly StudyState[]> = {
  'Fausse cassure': ['same-bar', 'delayed', 'held'],
  Fibonacci: ['rejected'],
  Repli: ['confirmed'],
};

/** A level or a distance of the study. */
export const studyNumber = decimal({ maximumFractionDigits: 2 });

/** A share from 0 to 1, in per cent. */
export const studyPercent = decimal({ style: 'percent', maximumFractionDigits: 1 });

/** Whether an event has given its signal. */
export const isConfirmation = ({ setup, state, signalTime }: NqStudyPattern): boolean =>
  Number.isFinite(signalTime) && confirming[setup].includes(state);

/** The way that an event points; 0 while it is open. */
export function patternDirection(pattern: NqStudyPattern): number {
  if (pattern.state === 'held' || pattern.state === 'broken') return -pattern.side;
  return isConfirmation(pattern) ? pattern.side : 0;
}

/** The name of an event. */
export function patternTitle({ setup, variant }: NqStudyPattern): string {
  if (setup === 'Fausse cassure') return `${variant} · cassure`;
  return setup === 'Fibonacci' ? `Fibonacci Daily ${variant}` : `Repli ${variant}`;
}

/** How far an event has come, in words. */
export function patternState({ setup, state }: NqStudyPattern): string {
  if (setup === 'Fibonacci' && state === 'testing') return 'Contact · réaction à confirmer';
  if (setup === 'Repli' && state === 'rejected') return 'Touche sans reprise à la clôture';
  return stateLabels[state];
}
