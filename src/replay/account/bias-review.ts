import { guard } from '../../shell/guard';
import { biasCancellation, biasChanged } from '../../trading/risk/orders/order-block';
import { type Entry, replayBiasDecision } from './entry-checks';
import { allLines, replayBiasOrder } from './messages';
import { positionAt, replayOrderQuote } from './quote';
import type { AccountHost, TradedReplay } from './types';

/** An order before the bias filter. */
export interface BiasQuestion extends Entry {
  /** What the review says of it after its side and size. */
  detail: string;
  /** The warning that the trader has already accepted for it. */
  approved?: string;
  /** Runs it again once he has accepted. */
  resume(signature: string): void;
}

/** Nothing when an order may go on, else what to say. A warning pauses the replay and asks the trader. */
export function checkReplayBias(
  host: AccountHost,
  state: TradedReplay,
  question: BiasQuestion,
): string | undefined {
  const { side, quantity, detail, approved } = question;
  const { price, time } = replayOrderQuote(state);
  const market = host.market(price, time);
  const decision = replayBiasDecision(host.profile().config, state, positionAt(state), question, market);
  if (!decision) return undefined;
  const review = { ...decision, order: replayBiasOrder(state, side, quantity, detail) };
  if (decision.mode !== 'warn') {
    void host.review(review);
    return decision.message;
  }
  if (approved !== undefined) return approved === decision.signature ? undefined : biasChanged;
  host.pause();
  void guard('replay bias', async () => {
    const confirmed = await host.review(review);
    if (host.running() !== state) return;
    if (confirmed) question.resume(decision.signature);
    else host.say(biasCancellation, ...allLines);
  });
  return 'Ordre en attente de confirmation du biais.';
}
