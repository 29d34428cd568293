import { $ } from '../../shell/lookup';
import { messageOf } from '../../shell/net/failures';
import { type ActionResult, unknown } from '../action-result';
import type { ConfirmationBar } from './confirmation-bar';
import { createDirectSending } from './direct-sending';
import { type Message, paintMessage, resultMessage } from './message-line';
import type { DeskDraft } from './types';

/** What the desk needs of the panel. */
export interface OrderDeskServices {
  embedded: boolean;
  bar: Pick<ConfirmationBar, 'show'>;
  /** A session is open and no replay is shown. */
  isLive(): boolean;
  hasAccount(): boolean;
  discardDrafts(): void;
  redraw(): void;
}

/** The one decision between embedded review, direct sending and confirmation, and the lines that say what came of it. */
export function createOrderDesk(services: OrderDeskServices) {
  const direct = createDirectSending();
  let message: Message = { text: '' };

  const sendsDirectly = () => !services.embedded && direct.isOn();

  function paintLines(): void {
    const live = services.isLive();
    // Beside an account the empty line keeps its room: the buttons below it don't move when it speaks.
    paintMessage($('zirivez-trading-status'), message, !live || !(message.text || services.hasAccount()));
    paintMessage($('dom-zirivez-message'), message, !live || !message.text);
  }

  function say(text: string, tone?: 'warn'): void {
    message = { text, tone };
    paintLines();
    services.redraw();
  }

  function showResult(result: ActionResult): void {
    if (result.outcome === 'unknown') direct.end();
    const { text, tone } = resultMessage(result);
    say(text, tone);
  }

  /** Runs an operation and sees to it that its result is on the line. */
  async function run(operation: () => Promise<ActionResult>): Promise<void> {
    const before = message;
    const result = await operation().catch(error =>
      unknown(`Résultat à vérifier sur VevozudU · ${messageOf(error)}`),
    );
    // An account's controller tells its own results, in fuller words, and may have newer news by now.
    const isTold = message !== before && (result.outcome === 'accepted' || message.tone === 'warn');
    if (!isTold) showResult(result);
    else if (result.outcome === 'unknown') direct.end();
  }

  return {
    message: () => message,
    say,
    paintLines,
    showResult,
    run,
    sendsDirectly,
    direct,
    submitDraft(draft: DeskDraft, event?: Event): void {
      if (services.embedded) {
        if (draft.reviewEmbedded) draft.reviewEmbedded(event);
        else say('Utilise l’extension Quorvantelis pour cette action.', 'warn');
      } else if (draft.confirmed) void run(draft.send);
      else if (sendsDirectly()) {
        direct.used();
        services.discardDrafts();
        void run(draft.send);
      } else {
        services.bar.show(draft.summary, () => void run(draft.send), draft.stands);
        if (direct.hasEnded()) say('Envoi direct désactivé : confirme chaque ordre pour l’envoyer.', 'warn');
      }
    },
  };
}

/** The order desk of a window. */
export type OrderDesk = ReturnType<typeof createOrderDesk>;
