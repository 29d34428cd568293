/*
 * Connects the watch's switch, the chart button and the proposal card to the page's elements.
 * Clicks act on the card or on the stored switch; the card then calls `draw` with its state, and
 * `draw` paints the page from it. Two values are kept locally, the offer whose details are open
 * and the step of its argument tour, and both are reset together when another offer opens or the
 * card closes. Narration, copying and the argument button work on that open offer.
 */
import type { OutcomeSample } from '../../journal/statistics/types';
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintDisabled, paintHidden, paintText } from '../../shell/paint';
import { createSharedValue } from '../../shell/shared-value';
import { joinParts } from '../model/formats';
import { createAudioButton, say } from '../voice/audio-button';
import type { Narrator } from '../voice/narrator';
import type { ShowProposal } from '../voice/proposal-focus';
import { type CardNeeds, type CardState, createCard } from './card';
import {
  offerAction,
  offerButton,
  offerNote,
  offerPrices,
  offerReasons,
  offerRisk,
  offerSpeech,
  offerStatistics,
  offerTitle,
} from './offer-texts';
import type { WatchOffer } from './types';

/** What the watch's page needs besides its card. */
export interface WatchPageNeeds extends Omit<CardNeeds, 'draw'> {
  narrator: Narrator;
  showProposal: ShowProposal;
  /** In what the cases of an archive sample are alike, in French. */
  historicalCriteria(sample: OutcomeSample): string;
  /** The ticks of slippage that a size allows for. */
  reserveTicks(): number;
}

/**
 * The `!` makes it a rule that the page holds an element for each name used here; `control`
 * further assumes that it is a button.
 */
const part = (name: string) => $(`chart-trade-idea-${name}`)!;
const control = (name: string) => part(name) as HTMLButtonElement;

/** Runs the switch of the watch and the card of its proposal. Gives what looks at the market again. */
export function setupTradeIdeaWatch(storage: StorageArea, needs: WatchPageNeeds): () => void {
  const { narrator, showProposal } = needs;
  const [toggle, status, button] = [
    $('trade-idea-watch')!,
    $('trade-idea-watch-status')!,
    $('chart-trade-idea')!,
  ];
  // `draw` reads `shown`, which is declared further down, so createCard must not call it while the
  // card is still being built.
  const card = createCard({ ...needs, draw });
  // Only a stored `true` turns the watch on; a missing or odd value counts as off. The callback
  // compares the value with the card first, so a wish already in force does not switch it again.
  const wanted = createSharedValue(
    storage,
    'tradeIdeaWatchEnabled',
    stored => stored === true,
    () => wanted.value !== card.state().on && card.switchTo(wanted.value),
  );
  const audio = createAudioButton(narrator, 'card', control('audio'), part('audio-status'));
  /** The offer whose details are open, and its step on the chart. */
  let shown: WatchOffer | undefined;
  let step = 0;

  // Step 0 is the view of the levels and is not counted: with five steps the button reads 1/4 to
  // 4/4. With no offer shown the focus is undefined.
  function showStep(index: number): void {
    const steps = shown?.argumentSteps ?? [];
    step = index;
    paintAttribute(part('arguments'), 'aria-pressed', String(index > 0));
    paintText(part('arguments'), index ? `Argument ${index}/${steps.length - 1}` : 'Arguments');
    showProposal('card', steps[index]?.focus);
  }

  function showDetails(offer: WatchOffer | undefined): void {
    narrator.stop('card');
    // Must precede `showStep`, which takes its steps from `shown`; otherwise the previous offer's
    // levels would be put on the chart.
    shown = offer;
    showStep(0);
    say(part('copy-status'), '');
    paintHidden(part('details'), !offer);
    paintAttribute(button, 'aria-expanded', String(offer !== undefined));
    if (!offer) return;
    paintText(part('title'), offerTitle(offer));
    paintText(part('prices'), offerPrices(offer));
    paintText(part('reasons'), offerReasons(offer));
    paintText(part('stats'), offerStatistics(offer, needs.historicalCriteria(offer.cohort)));
    paintText(part('send'), offerAction(offer));
  }

  // The first case that applies wins: an order under way, then its receipt, then staleness, and
  // the estimated risk only when none of these holds.
  function orderStatus({ sending, receipt, staleReason }: CardState, offer: WatchOffer): string {
    if (sending) return 'Envoi de l’ordre…';
    if (receipt) return receipt.text;
    if (staleReason)
      return 'Suggestion conservée pour tes notes. Réanalyse nécessaire avant un nouvel ordre.';
    return offerRisk(offer, needs.reserveTicks());
  }

  function draw(state: CardState): void {
    const { on, offer, staleReason, sending, receipt } = state;
    paintAttribute(toggle, 'aria-pressed', String(on));
    paintText(toggle, on ? 'Veille de tendance activée' : 'Veille de tendance');
    paintText(status, state.status);
    paintHidden(button, !offer);
    const open = state.open ? offer : undefined;
    // Compared by identity, so details, step and narration are reset only when another offer
    // object opens or the card closes. Ordinary redraws leave the reader's step alone.
    if (open !== shown) showDetails(open);
    if (!offer) return;
    paintAttribute(button, 'data-side', offer.side > 0 ? 'long' : 'short');
    paintText(button, offerButton(offer, receipt?.locked === true, staleReason !== undefined));
    if (!open) return;
    for (const name of ['refresh', 'dismiss']) paintDisabled(control(name), sending);
    paintDisabled(control('send'), !card.maySend(state));
    paintText(part('retained'), offerNote(offer, staleReason));
    say(part('status'), orderStatus(state, offer));
  }

  function speak(): void {
    if (shown)
      audio(offerSpeech(shown, card.state().staleReason !== undefined), shown.argumentSteps, showStep);
  }

  async function copy(): Promise<void> {
    const offer = shown;
    if (!offer) return;
    // Copies the text as painted, so what is pasted matches the card. The texts of the argument
    // steps are added from the offer, since they are not among these parts.
    const lines = ['title', 'retained', 'prices', 'reasons', 'stats', 'status'].map(
      name => part(name).textContent,
    );
    let result = 'Suggestion copiée avec ses prix et l’heure du signal.';
    try {
      // The browser may refuse the clipboard, for example without permission; the rejection
      // becomes a message asking for a manual copy.
      await navigator.clipboard.writeText(
        joinParts('\n', [...lines, ...offer.argumentSteps.map(({ text }) => text)]),
      );
    } catch {
      result =
        'Copie automatique indisponible. Tu peux sélectionner le texte de la suggestion pour le copier.';
    }
    // Another offer may have opened during the wait, and this result must not appear under it.
    if (shown === offer) say(part('copy-status'), result);
  }

  toggle.addEventListener('click', () => {
    const on = !card.state().on;
    // The click changes only the stored wish; the card itself is switched in the callback of
    // `wanted`.
    void wanted.change(() => on);
  });
  button.addEventListener('click', () => {
    // `shown` is changed by `draw`, so the lines below rely on the card drawing before `show`
    // returns. After closing, `shown` is undefined and nothing is scrolled or spoken.
    card.show(!shown);
    if (shown) part('details').scrollIntoView({ block: 'nearest' });
    speak();
  });
  part('audio').addEventListener('click', speak);
  part('arguments').addEventListener('click', () => {
    narrator.stop('card');
    // After the last argument the tour wraps to the levels: at step 4 of five, (4 + 1) % 5 = 0.
    if (shown) showStep((step + 1) % shown.argumentSteps.length);
  });
  part('send').addEventListener('click', event => {
    narrator.stop('card');
    void card.send(event);
  });
  part('copy').addEventListener('click', copy);
  // `analyseAgain` and `dismiss` are passed detached from the card, so they must not depend on
  // `this`.
  part('refresh').addEventListener('click', card.analyseAgain);
  part('dismiss').addEventListener('click', card.dismiss);
  // A failed read of the stored switch is swallowed, so setup still completes.
  wanted.load().catch(() => {});
  return card.reconcile;
}
