/*
 * Keeps one trade proposal steady for the trader while the market moves beneath it. Each reconcile
 * scans again and either keeps the held offer, marking it current or stale, or replaces it with
 * what the scan allows. State is replaced through one function, which also draws it. Sending
 * checks the conditions before the order leaves and hands the same check to the sender for use on
 * the way.
 */
import type { TradeIdeaSnapshot } from '../../journal/review/types';
import { probabilitySummary } from '../../journal/sizing/trade-probability';
import type { ProbabilityPolicy } from '../../journal/sizing/types';
import type { BiasReview } from '../../trading/risk/types';
import type { IdeaAccounts, TradeIdeaScope } from '../accounts/types';
import { createMarginPreview } from '../sending/margin-preview';
import { type IdeaReceipt, type IdeaSender, sameScope } from '../sending/sender';
import { offerPrices, offerSteps } from './offer-texts';
import type { WatchInput, WatchOffer, WatchProposal, WatchResult } from './types';

/** What the card shows. */
export interface CardState {
  on: boolean;
  /** The line beside the switch. */
  status: string;
  offer?: WatchOffer;
  /** The offer can no longer be sent. */
  staleReason?: string;
  /** The details of the offer are shown. */
  open: boolean;
  /**
   * True from the accepted click until the sender answers. Meanwhile a new pass, a dismissal or a
   * new analysis leaves the offer alone, though switching off still clears it.
   */
  sending: boolean;
  /** What became of the last send of this offer. */
  receipt?: IdeaReceipt;
}

/** What the card needs of the panel. */
export interface CardNeeds {
  /** The last pass of the journal; nothing for a stock. */
  snapshot(): TradeIdeaSnapshot | undefined;
  /** The market's time at this very moment. */
  now(snapshot: TradeIdeaSnapshot): number;
  scan(input: WatchInput, scope: TradeIdeaScope | undefined): WatchResult;
  policy(): ProbabilityPolicy;
  frames(): readonly string[];
  margin: IdeaAccounts['margin'];
  sender: IdeaSender;
  draw(state: CardState): void;
}

function exploratoryReview(offer: WatchOffer): BiasReview | undefined {
  if (!offer.qualification.exploratory) return undefined;
  return {
    mode: 'warn',
    title: 'Idée exploratoire · avantage non établi',
    question: 'Confirmer cet ordre malgré l’avantage historique non établi ?',
    order: offerPrices(offer),
    message: `Idée exploratoire : l’avantage historique n’est pas établi. ${probabilitySummary(offer.qualification)}`,
    horizons: [],
  };
}

/** Holds the watch's proposal as it was first shown, and sends it only while a new scan finds exactly that one. */
export function createCard(needs: CardNeeds) {
  const { snapshot, policy, frames, sender } = needs;
  // The preview gets reconcile so that a margin answer updates the card without waiting for a
  // pass. It must not call it while being created, as the state below doesn't exist yet.
  const preview = createMarginPreview(needs.margin, reconcile);
  let state: CardState = { on: false, status: '', open: false, sending: false };
  // The id of the candidate last let go, which stays hidden until a new analysis is asked for.
  let dismissed: string | undefined;

  function change(next: Partial<CardState>): void {
    // The presence of the key counts: "offer: undefined" clears the offer with its receipt and
    // details, while leaving the key out keeps them. Offers are compared by identity.
    const isOther = 'offer' in next && next.offer !== state.offer;
    state = {
      ...state,
      ...(isOther && { open: false, receipt: undefined, staleReason: undefined }),
      ...next,
    };
    needs.draw(state);
  }

  function scan(pass: TradeIdeaSnapshot | undefined, scope: TradeIdeaScope | undefined): WatchResult {
    if (!pass) return { status: 'En attente d’une cotation active.' };
    return needs.scan({ ...pass, probabilityPolicy: policy(), selectedFrames: frames() }, scope);
  }

  /** How many contracts of a candidate may be offered, and what the watch says of it. */
  function allowance(candidate: WatchProposal): { quantity: number; status: string } {
    const { id, scope, sizing, signal, interval } = candidate;
    const available = 'Proposition disponible à côté de la clôture.';
    if (!sizing.needsMargin || scope.propFirm) return { quantity: sizing.suggested, status: available };
    // Tells whether a margin answer is still of use. It reads the state and the snapshot anew at
    // each call, since the request outlives this pass.
    const wanted = () =>
      state.on && snapshot()?.state === scope.state && snapshot()!.now < signal.end + interval;
    if (!preview.read([id])) preview.start([id], scope, candidate, sizing.suggested, wanted);
    // Relies on start having made an entry at once. A missing maximum counts as 0, so nothing is
    // offered before the answer; with 2 suggested and a maximum of 1, one contract is.
    const { pending, maximum = 0, error } = preview.read([id])!;
    const quantity = Math.min(sizing.suggested, maximum);
    const obstacle = pending ? 'Vérification de la marge IBKR…' : error || 'Marge IBKR insuffisante.';
    return { quantity, status: quantity > 0 ? available : obstacle };
  }

  function reconcile(): void {
    if (!state.on) {
      preview.drop();
      // Draws only if there was something to clear, as this runs at each reconcile while switched
      // off.
      if (state.offer || state.status) change({ offer: undefined, status: '' });
      return;
    }
    if (!state.sending) change(afterScan());
  }

  // Works out the next state without applying it. A result without an offer key keeps the held
  // offer.
  function afterScan(): Partial<CardState> {
    const pass = snapshot();
    const { scope } = sender.account();
    const { candidate, status } = scan(pass, scope);
    const { offer, receipt, open } = state;
    // The held offer counts only under the same account and the same journal state object.
    const isHere = offer && sameScope(offer.scope, scope) && offer.scope.state === pass?.state;
    // The receipt of a locked order stays readable while its details are open, unless the scan
    // finds another candidate.
    if (isHere && receipt?.locked && open && (candidate ?? offer).id === offer.id)
      return { status: receipt.text };

    // A candidate that was dismissed or already submitted gets a quantity of 0, so it can't become
    // an offer below.
    const fresh = candidate && candidate.id !== dismissed && !sender.submitted(candidate.scope, candidate);
    const next = fresh ? allowance(candidate) : { quantity: 0, status };
    if (isHere && frames().includes(offer.key) && offer.contract.id === pass?.contract.id) {
      // A held offer of 2 stays current when 3 are allowed, still as 2. It goes stale at 1 and
      // becomes current again at 2.
      const isCurrent = candidate?.id === offer.id && next.quantity >= offer.quantity;
      return {
        staleReason: isCurrent ? undefined : status || 'Les conditions initiales ne sont plus confirmées.',
        status: isCurrent
          ? 'Suggestion conservée pour tes notes.'
          : 'Suggestion conservée · scénario à réanalyser.',
      };
    }
    const { quantity } = next;
    return {
      offer:
        candidate && quantity > 0
          ? { ...candidate, quantity, argumentSteps: offerSteps(candidate) }
          : undefined,
      status: next.status,
    };
  }

  const maySend = ({ offer, staleReason, receipt, sending }: CardState) =>
    offer !== undefined &&
    !staleReason &&
    !receipt?.locked &&
    !sending &&
    !sender.submitted(offer.scope, offer);

  return {
    state: () => state,
    reconcile,
    maySend,
    switchTo(on: boolean): void {
      change({ on });
      reconcile();
    },
    show: (open: boolean) => change({ open: open && state.offer !== undefined }),
    /** The same candidate doesn't come back until it is asked for. */
    dismiss(): void {
      if (state.sending) return;
      dismissed = state.offer?.id;
      // The offer must be gone before reconciling, or the scan would treat it as held and keep it.
      change({ offer: undefined });
      reconcile();
    },
    analyseAgain(): void {
      if (state.sending) return;
      // Remembered here because clearing the offer also closes the details; they reopen below if a
      // new offer is found.
      const { open } = state;
      dismissed = undefined;
      preview.drop();
      change({ offer: undefined });
      reconcile();
      if (open && state.offer) change({ open });
    },
    async send(click?: Event): Promise<void> {
      const { offer } = state;
      if (!offer || !state.open || !maySend(state)) return;
      // Kept as text, so the comparison is by content and also notices a policy object changed in
      // place.
      const agreed = JSON.stringify(policy());
      const still = () => {
        const pass = snapshot();
        const { scope } = sender.account();
        if (!state.on || !pass || !sameScope(offer.scope, scope) || JSON.stringify(policy()) !== agreed)
          return false;
        // Scans at the market's present time rather than that of the last pass, so a signal that
        // ran out between two passes is caught.
        const { candidate } = scan({ ...pass, now: needs.now(pass) }, scope);
        return candidate?.id === offer.id && candidate.sizing.suggested >= offer.quantity;
      };
      const changed = 'Les conditions ont changé. Réanalyse nécessaire.';
      let receipt = { text: changed, locked: false };
      if (still()) {
        // Set before the first wait, so a second click finds the card sending and is refused.
        change({ sending: true });
        const declined = 'Envoi annulé · idée exploratoire non confirmée.';
        const review = exploratoryReview(offer);
        receipt = await sender.send({
          scope: offer.scope,
          idea: offer,
          still,
          review,
          declined,
          changed,
          click,
        });
      }
      // The card may have been switched off during the wait, so the receipt is attached only to
      // the offer it belongs to. Reconciling afterwards catches up with the passes skipped while
      // sending.
      change({ sending: false, receipt: state.offer === offer ? receipt : undefined });
      reconcile();
    },
  };
}
