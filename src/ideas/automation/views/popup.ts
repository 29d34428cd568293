import type { VisualCue } from '../../../journal/types';
import { showQuietly } from '../../../shell/layout/dialog-frame';
import { $ } from '../../../shell/lookup';
import { paintDisabled, paintText } from '../../../shell/paint';
import type { SizedIdea } from '../../model/types';
import type { Narrator } from '../../voice/narrator';
import type { Analysis } from '../analysis';
import { canPrepareAutomationProposal, prepareAutomationProposal } from '../offers';
import type { BiasTradeOffer } from '../types';
import { type StepContext, stepFocus, stepsFor } from './steps';

/** What the popup needs of the page. */
export interface PopupNeeds extends Pick<StepContext, 'historicalCriteria'> {
  narrator: Narrator;
  /** Sets the chart's proposal, or takes it away. */
  show(cue: VisualCue | undefined): void;
  /** Opens the ticket on an idea. */
  prepare(idea: SizedIdea): void;
}

/** Walks through one offer step by step, on the screen, on the chart and aloud. */
export interface ProposalPopup {
  readonly open: boolean;
  readonly chosen: BiasTradeOffer | undefined;
  /** Opens it on an offer. An announced one takes no keyboard focus, and is read aloud once. */
  select(offer: BiasTradeOffer, announce?: boolean): void;
  /** Leaves it closed: reads the offer aloud once, or else chooses it when none is chosen. */
  mention(offer: BiasTradeOffer): void;
  /** Redraws what is open or being read. */
  drawStep(): void;
  stopAudio(): void;
  /** Closes it and forgets the chosen offer. */
  clear(): void;
}

const staleNotice = 'Proposition à réévaluer : contexte modifié ou cotation périmée.';

function prepareLabel(offer: BiasTradeOffer): string {
  if ('simulated' in offer && offer.simulated) return 'Simulation · aucun ordre autorisé';
  return offer.action === 'entry'
    ? 'Préparer cet ordre avec TP/SL'
    : 'Plan proposé · validation sur le ticket requise';
}

/** Binds the popup of the automation; it is closed at first. */
export function createProposalPopup(analysis: Analysis, needs: PopupNeeds): ProposalPopup {
  const { narrator, historicalCriteria } = needs;
  const { state, stillCurrent } = analysis;
  const dialog = $<HTMLDialogElement>('bias-auto-popup')!;
  const [previous, next, read, prepare, dismiss] = ['previous', 'next', 'read', 'prepare', 'close'].map(
    name => $<HTMLButtonElement>(`bias-auto-${name}`)!,
  );
  let chosen: BiasTradeOffer | undefined;
  let step = 0;
  let announced: string | undefined;
  let shownCue: string | undefined;

  const stopAudio = () => narrator.stop('popup');
  const canSpeak = () => state.settings.audio && narrator.supported;
  const stepsOf = (offer: BiasTradeOffer) =>
    stepsFor(offer, { feedLabel: analysis.feedLabel(), news: state.news, historicalCriteria });

  /** Shown again at every pass, the same picture would take the chart back from whatever the trader chose since. */
  function show(cue: VisualCue | undefined): void {
    const text = JSON.stringify(cue);
    if (text !== shownCue) needs.show(cue);
    shownCue = text;
  }

  function drawStep(): void {
    if (!chosen || !(dialog.open || narrator.speaker === 'popup')) return;
    const steps = stepsOf(chosen);
    step = Math.min(step, steps.length - 1);
    const { title, text } = steps[step];
    const isCurrent = stillCurrent(chosen);
    paintText($('bias-auto-step')!, `${step + 1}/${steps.length} · ${title}`);
    paintText($('bias-auto-popup-text')!, text);
    paintText($('bias-auto-stale')!, isCurrent ? '' : staleNotice);
    paintDisabled(previous, step === 0);
    paintDisabled(next, step === steps.length - 1);
    paintDisabled(read, !canSpeak() || !isCurrent);
    paintDisabled(prepare, !isCurrent || !canPrepareAutomationProposal(chosen));
    paintText(prepare, prepareLabel(chosen));
    show(stepFocus(chosen, steps, step, isCurrent));
  }

  function play(): void {
    stopAudio();
    const offer = chosen;
    if (!offer || !canSpeak() || !stillCurrent(offer)) return;
    const first = step;
    narrator.read('popup', {
      part(index) {
        const text = stepsOf(offer)[first + index]?.text;
        if (!text || !stillCurrent(offer)) return undefined;
        step = first + index;
        drawStep();
        return text;
      },
      ended() {
        if (!dialog.open) show(undefined);
      },
    });
  }

  function choose(offer: BiasTradeOffer | undefined, index = 0): void {
    stopAudio();
    chosen = offer;
    step = index;
    drawStep();
  }

  const isUnspoken = (offer: BiasTradeOffer) => canSpeak() && offer.id !== announced;
  function announce(offer: BiasTradeOffer): void {
    announced = offer.id;
    play();
  }

  function close(): void {
    dialog.close();
    stopAudio();
    show(undefined);
  }

  previous.addEventListener('click', () => choose(chosen, step - 1));
  next.addEventListener('click', () => choose(chosen, step + 1));
  read.addEventListener('click', play);
  dismiss.addEventListener('click', close);
  dialog.addEventListener('keydown', ({ key }) => key === 'Escape' && close());
  prepare.addEventListener('click', () => {
    const toTicket = (idea: SizedIdea) => {
      close();
      needs.prepare(idea);
    };
    if (chosen && !prepareAutomationProposal(chosen, stillCurrent, toTicket)) drawStep();
  });

  return {
    get open() {
      return dialog.open;
    },
    get chosen() {
      return chosen;
    },
    select(offer, isAnnounced = false) {
      $('bias-auto-settings')!.closest('dialog')?.close();
      // The trader may be typing a price.
      if (isAnnounced) showQuietly(dialog);
      else dialog.show();
      choose(offer);
      if (isAnnounced && isUnspoken(offer)) announce(offer);
    },
    mention(offer) {
      if (!isUnspoken(offer)) {
        if (!chosen) choose(offer);
        return;
      }
      choose(offer);
      announce(offer);
    },
    drawStep,
    stopAudio,
    clear() {
      close();
      choose(undefined);
    },
  };
}
