/*
 * Turns the sizing cue of a pass into spoken parts on the grade, the trade call and the risk. The
 * grade's part is handed to tradePart as an argument, which adds its text to the call when both
 * concern the same trade. A blocked trade removes the grade from the call and suppresses the
 * indicative scenario and the risk part.
 */
import { visualCue } from '../../analysis/visual-cues';
import type { VoicePart } from '../../arguments/types';
import { shownSetupGrade, ungraded } from '../../grades/scale';
import type { JournalPass } from '../../pass/record';
import type { VisualCue } from '../../types';
import type { SpokenPosition } from './position-cue';
import { spokenSizing } from './sizing-cue';
import { joinSentences, reportRow, sideWord } from './subject';
import { tradeCallForVoice } from './trade-call';

/** The grade of the journal's setup; without one, the scenario that it compares, as an indication. */
export function setupQualification(pass: JournalPass): VoicePart | undefined {
  const { card } = pass.grades ?? {};
  const sizing = spokenSizing(pass);
  const setupGrade = sizing?.visual.setupGrade;
  // A card with an objective skips this branch even when the sizing holds a grade, so that its
  // note can be announced as provisional.
  if (sizing && setupGrade && setupGrade.grade !== ungraded && !card?.objective) {
    const text = sizing.qualificationText;
    return {
      text,
      signature: sizing.signature,
      visual: visualCue(reportRow(pass), sizing.visual.title!, { summary: [text], setupGrade }),
    };
  }
  if (!card?.available || pass.trade?.blocked) return undefined;
  const { side, objective, grade, entryIssue } = card;
  const note = `note ${objective ? 'technique provisoire ' : ''}${shownSetupGrade(grade)}`;
  const text = `Scénario indicatif ${sideWord(side)}, ${note}. ${entryIssue ?? 'L’entrée reste à confirmer'}.`;
  return {
    text,
    visual: visualCue(reportRow(pass), 'Qualification · scénario indicatif', { summary: [text] }),
  };
}

/** The trade call with the grade of its setup; nothing while the journal has nothing to say of a trade. */
export function tradePart(
  pass: JournalPass,
  position: SpokenPosition | undefined,
  setup: VoicePart | undefined,
): VoicePart | undefined {
  const { trade, grades } = pass;
  const decision = grades?.decision;
  const qualification = trade?.blocked ? undefined : setup;
  const isSimulated = spokenSizing(pass)?.simulation !== undefined;
  // An empty list of levels gives 0 here, which counts as no held position.
  const isHeld = position?.management || position?.levels.length;
  const message = grades?.message ?? trade?.message;
  if (!decision && !qualification && !isHeld && !isSimulated && !message) return undefined;

  const call = tradeCallForVoice(pass, position);
  const { setupGrade }: VisualCue = typeof qualification?.visual === 'object' ? qualification.visual : {};
  // The grade must match the decision in side and exact entry. For a buy at 20000, a grade with
  // side 1 and entry 20000 passes; with entry 20001 it loses its sentence and its place in the
  // picture.
  const isOfCall =
    !decision ||
    (setupGrade?.side === (decision.side === 'buy' ? 1 : -1) && setupGrade.entry === decision.entry);
  const text = joinSentences([
    call.text,
    !decision && !isSimulated && 'Nombre de contrats pour une nouvelle entrée, zéro.',
    (!setupGrade || isOfCall) && qualification?.text,
  ]);
  // The call's summary is replaced, since the joined text may now hold more than the call said.
  const visual = { ...call.visual, summary: [text] };
  return { ...call, text, visual: setupGrade && isOfCall ? { ...visual, setupGrade } : visual };
}

/** What the size of the trade rests on. */
export function riskPart(pass: JournalPass): VoicePart | undefined {
  const sizing = spokenSizing(pass);
  if (!sizing || pass.trade?.blocked) return undefined;
  const { signature, detailsText, text: whole, visual, argument, simulation } = sizing;
  // The grade is taken out of the picture but still picks the title, and lets the part be said
  // without a decision.
  const { setupGrade, ...picture } = visual;
  if (!pass.grades?.decision && !setupGrade && !simulation) return undefined;
  // An empty detailsText must fall through to the whole text, hence || and not ??.
  const text = detailsText || whole;
  const title = setupGrade ? 'Taille de position · détail du risque' : picture.title;
  return { signature, text, argument, visual: { ...picture, title, summary: [text] } };
}
