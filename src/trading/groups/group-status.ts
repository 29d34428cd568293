import { $ } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { type Message, paintMessage, resultMessage } from '../desk/message-line';
import { showRiskOrderBlock } from '../desk/question';
import { paintGroupNote } from './group-note';
import { isBroken, memberNames, suspendedText } from './linked-group';
import type { GroupContext, GroupResult, LinkedGroup } from './types';

/** The group's button and status line, and the end of a group that can't go on. */
export function createGroupStatus(context: Omit<GroupContext, 'progress'>, changed: () => void) {
  const { state } = context;
  const button = $<HTMLButtonElement>('ibkr-multi')!;
  const line = $('multi-trading-status')!;
  let message: Message = { text: '' };

  function say(next: Message): void {
    message = next;
    changed();
  }

  function paintNotes(names: readonly string[]): void {
    for (const id of ['dom-zirivez-accounts', 'ibkr-chart-accounts', 'android-order-accounts']) {
      const note = $(id);
      if (note) paintGroupNote(note, names);
    }
  }

  return {
    message: () => message,
    say,
    suspend(): void {
      if (!state.armed()) return;
      state.suspend();
      say({ text: suspendedText, tone: 'warn' });
    },
    armed: ({ keys }: LinkedGroup) =>
      say({ text: `Entrées vers ${keys.length} comptes · les protections restent liées à leur compte.` }),
    show<Result extends GroupResult>(result: Result): Result {
      if (result.isRepeated) return result;
      // Also when the answer to the click before has suspended it: this line takes the place of that one.
      const suspends = result.disarm && state.current();
      if (suspends) state.suspend();
      const { text, tone } = resultMessage(result);
      say({
        text: suspends ? `${text} | ${suspendedText}` : text,
        tone: result.partial || suspends ? 'warn' : tone,
      });
      if (result.outcome !== 'accepted' && !result.reviewed && !result.technical)
        showRiskOrderBlock(result.text);
      return result;
    },
    sync(): void {
      const accounts = context.accounts();
      const replay = context.isReplay();
      // Nothing is in doubt then, unlike after a result that nobody knows: the group simply ends.
      if (replay && state.armed()) {
        state.leave();
        message = { text: '' };
      }
      const armed = state.armed();
      if (armed && isBroken(armed, accounts, context.brokers)) {
        state.suspend();
        message = { text: suspendedText, tone: 'warn' };
      }
      const group = state.current();
      const suspended = group && !state.armed();
      paintNotes(replay ? [] : memberNames(context));
      paintHidden(button, replay || !(accounts.length || group));
      paintText(
        button,
        group ? `Multi-comptes · ${suspended ? 'suspendu' : group.keys.length}` : 'Multi-comptes',
      );
      paintAttribute(button, 'data-state', group ? (suspended ? 'suspended' : 'armed') : '');
      button.disabled = context.operations.busy();
      // Beside a group the empty line keeps its room: the ladder below doesn't move when it speaks.
      paintMessage(line, message, replay || !(message.text || group));
    },
  };
}
