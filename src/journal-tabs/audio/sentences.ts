import { decimal } from '../../shell/formats';
import { shortMoment } from '../texts';
import type { AudioStep } from './step-reader';

const spoken = (format: (value: number) => string) => (value: number | undefined) =>
  Number.isFinite(value) ? format(value!) : 'non disponible';

/** A number as it is said. */
export const figure = spoken(decimal({ maximumFractionDigits: 2 }));

/** Like `figure`, with a sign except for zero. */
export const points = spoken(decimal({ maximumFractionDigits: 2, signDisplay: 'exceptZero' }));

/** A time as it is said. */
export const spokenTime = (time: number | undefined): string =>
  Number.isFinite(time) ? `${shortMoment(time)} heure de New York` : 'date non fournie';

/** What every spoken score is followed by. */
export const qualitativeNotice =
  "Lecture qualitative du contexte des actions : ce score n'est ni une probabilité de réussite ni un rendement prévu.";

/** The step that tells how the loads went; none when there is nothing to tell. */
export const sourcesStep = (status: string): AudioStep[] =>
  status.trim() ? [{ title: 'Disponibilité des sources', text: status }] : [];
