import { paintAttribute } from '../../../shell/paint';
import type { ChoiceLists } from '../../panel/choice-lists';
import type { JournalChoiceStore } from '../../panel/choices';
import type { JournalPass } from '../../pass/record';
import type { VisualCue } from '../../types';
import type { ForecastCue } from '../types';
import { currentPotProjection } from './projection';

/** What the button of the projection needs. */
export interface ProjectionButtonNeeds {
  button: HTMLButtonElement;
  choices: Pick<JournalChoiceStore, 'read' | 'set'>;
  /** Where the journal leads the trader's eye. */
  lists?: Pick<ChoiceLists, 'clear' | 'speaking'>;
  /** The journal is being read: it decides what the chart shows. */
  isReading(): boolean;
  /** The projection to show at a pass. */
  read(pass: JournalPass): ForecastCue | undefined;
}

/** What stands in place of a projection that can't be made. */
const missingProjection = (live: boolean): VisualCue => ({
  title: 'Prévision indisponible',
  summary: [
    live
      ? 'Historique comparable insuffisant pour tracer une projection.'
      : 'Attendre une cotation en temps réel valide pour calculer la prévision.',
  ],
});
const missingLive = missingProjection(true);
const missingQuote = missingProjection(false);

/** Connects the button that shows the projection on the chart. Gives back what draws it from a pass. */
export function createProjectionButton({
  button,
  choices,
  lists,
  isReading,
  read,
}: ProjectionButtonNeeds): (pass: JournalPass) => void {
  let last: JournalPass | undefined;
  let isOffered = false;
  /** A unit without a length has no time over which its projection could hold. */
  const readCurrent = (pass: JournalPass) => {
    const visual = read(pass)?.visual;
    return currentPotProjection(visual?.forecast, pass.market.now) && visual;
  };

  function offer(pass: JournalPass, reveal = false): void {
    const isOn = choices.read().projection;
    if (isReading()) isOffered = false;
    else if (isOn) {
      // An argument that the trader presses meanwhile comes first: the paths stay on the chart without this picture.
      const visual = readCurrent(pass);
      const cue = visual && { ...visual, fitLevels: undefined };
      lists?.speaking(cue ?? (pass.market.live ? missingLive : missingQuote), reveal);
      isOffered = true;
    } else if (isOffered) {
      lists?.speaking(undefined);
      isOffered = false;
    }
  }

  button.addEventListener('click', () => {
    const projection = !choices.read().projection;
    choices.set({ projection });
    if (projection) lists?.clear();
    if (last) offer(last, projection);
  });

  return pass => {
    last = pass;
    const hasPaths = readCurrent(pass)?.forecast.paths !== undefined;
    paintAttribute(button, 'aria-pressed', String(choices.read().projection));
    paintAttribute(
      button,
      'title',
      hasPaths
        ? 'Afficher ou masquer les trajectoires et probabilités historiques'
        : 'Afficher le diagnostic : historique comparable insuffisant ou cotation inactive',
    );
    offer(pass);
  };
}
