import { guard } from '../../shell/guard';
import { type ActionResult, unknown } from '../../trading/action-result';
import { directionOf } from '../../trading/sides';
import type { IdeaAccounts, StrategyOrder, StrategyScope } from '../accounts/types';
import type { Dangers } from './dangers';
import { type ChartStrategy, strategyOrder } from './definition';
import { biasObjection, closeApplies, entryApplies, isLate, predates } from './entry-validity';
import type { BiasFor, ReadBias, StrategyMark } from './types';

/** What sending by itself needs. */
export interface ExecutionNeeds {
  getScope: IdeaAccounts['strategyScope'];
  /** The broker's checked path. */
  send: IdeaAccounts['sendStrategyOrder'];
  readBias: ReadBias;
  dangers: Dangers;
  /** Writes the dialog's status line. */
  say(text: string): void;
  /** The arming has changed. */
  changed(): void;
}

/** The trader's consent, for one market, account and instrument. */
interface Arming {
  scope: StrategyScope;
  /** The position last known there. */
  held?: number;
  /** When one was last seen open. */
  heldAt?: number;
}

/** The last order, until the account shows it. */
interface Flight {
  scope: StrategyScope;
  order: StrategyOrder;
  /** The position that it was decided on. */
  before: number;
  /** When the broker had taken it; absent while its answer is awaited. */
  acceptedAt?: number;
  /** A signal came meanwhile that would have closed what it opens. */
  missedClose?: boolean;
}

/** The observation that found a signal. */
interface Look {
  biasFor: BiasFor;
  /** The time of the one before. */
  lookedAt: number;
}

/** How long the position of an account may lag behind a market order that was accepted. */
const positionLag = 15_000;
const contextLost = 'Automatisation désactivée après un changement de contexte.';
const closeDuringEntry = 'Signal de sortie reçu avant la confirmation de l’entrée.';
const tooLate = 'Signal trop ancien · aucun ordre envoyé.';
const failure = () => unknown('Résultat à vérifier avant de réarmer.');

const isSameScope = (one: StrategyScope, two: StrategyScope | undefined): two is StrategyScope =>
  one.state === two?.state && one.accountId === two.accountId && one.instrumentId === two.instrumentId;

/** Turns signals into orders while it is armed, one at a time. It never arms, repeats or closes by itself. */
export function createExecution({ getScope, send, readBias, dangers, say, changed }: ExecutionNeeds) {
  let arming: Arming | undefined;
  let flight: Flight | undefined;

  function disarm(): void {
    arming = undefined;
    changed();
  }

  /** The order that is on its way, or that the account doesn't show yet. */
  function pending(scope: StrategyScope): Flight | undefined {
    if (flight?.acceptedAt === undefined) return flight;
    const { before, order, acceptedAt } = flight;
    const isUnseen = isSameScope(flight.scope, scope) && (scope.position() ?? before) === before;
    if (isUnseen && scope.now - acceptedAt < positionLag) return flight;
    if (isUnseen && order.close)
      dangers.raise('close missed', scope, 'La fermeture n’apparaît pas sur le compte.');
    flight = undefined;
    return undefined;
  }

  /** Disarms unless this is still the scope that the trader armed. */
  function follow(scope: StrategyScope | undefined): void {
    if (!arming) return;
    const { scope: armed, held } = arming;
    const isSame = isSameScope(armed, scope);
    const position = (isSame ? scope.position() : undefined) ?? held;
    if (isSame) pending(scope);
    if (isSame && scope.permitted) {
      if (scope.position()) arming.heldAt = scope.now;
      arming.held = position;
      return;
    }
    disarm();
    say(contextLost);
    if (position !== 0 || flight?.order.close === false) dangers.raise('disarmed', armed, contextLost);
  }

  function finish(sent: Flight, result: ActionResult): void {
    const { scope, order, missedClose } = sent;
    const text = result.text || 'Ordre transmis.';
    const isAccepted = result.outcome === 'accepted';
    // The simulated account never lags.
    if (isAccepted && scope.accountId !== undefined) sent.acceptedAt = getScope()?.now ?? scope.now;
    else flight = undefined;
    // A result that comes after the arming has ended doesn't hide that.
    say(arming ? text : `Automatisation désactivée. ${text}`);
    // Whichever arming sent it: nobody knows what the account holds now.
    if (result.disarm || result.outcome === 'unknown') {
      disarm();
      dangers.raise('uncertain', scope, text);
    } else if (order.close && !isAccepted) dangers.raise('close missed', scope, text);
    else if (missedClose && isAccepted) dangers.raise('close missed', scope, closeDuringEntry);
  }

  function dispatch(sent: Flight, time: number, applies: (scope: StrategyScope) => boolean): void {
    const own = arming;
    const still = () =>
      guard('validity of an automatic order', () => {
        const scope = getScope();
        return arming === own && isSameScope(sent.scope, scope) && scope.permitted && applies(scope);
      }) === true;
    flight = sent;
    const answer = guard('automatic order', () => ({ result: send(sent.scope, sent.order, time, still) }));
    const result = answer?.result ?? failure();
    if (result instanceof Promise) void result.catch(failure).then(late => finish(sent, late));
    else finish(sent, result);
  }

  /** A signal during an order sends nothing, but the trader learns of an exit that is lost. */
  function passOver(waiting: Flight, signals: readonly StrategyMark[]): void {
    const { order, scope, acceptedAt } = waiting;
    if (order.close || signals.every(({ side }) => side === order.side)) return;
    if (acceptedAt === undefined) waiting.missedClose = true;
    else dangers.raise('close missed', scope, closeDuringEntry);
  }

  function place(
    strategy: ChartStrategy,
    scope: StrategyScope,
    before: number,
    signal: StrategyMark,
    { biasFor, lookedAt }: Look,
  ): void {
    const { side, observedAt: time } = signal;
    const order = strategyOrder(side, strategy.mode, strategy.quantity, before);
    if (!order) return;
    // It came while a position was open: another window may have closed on it, and this would reverse.
    const wasExit = scope.accountId !== undefined && signal.time < (arming?.heldAt ?? 0);
    const isOld = wasExit || isLate(signal, lookedAt, scope);
    const objection = !order.close && (isOld ? tooLate : biasObjection(strategy, side, biasFor));
    if (objection) {
      say(objection);
      return;
    }
    const entry = { side, time, clock: scope.now, biasFor, immediate: true };
    dispatch({ scope, order, before }, time, now =>
      order.close ? closeApplies(side, now) : entryApplies(strategy, entry, now, readBias),
    );
    entry.immediate = false;
  }

  function refuse(scope: StrategyScope, text: string, mayHold: boolean): void {
    say(text);
    if (mayHold) dangers.raise('close missed', scope, text);
  }

  return {
    get armed() {
      return arming !== undefined;
    },
    arm(scope: StrategyScope): void {
      arming = { scope, held: scope.position() };
      dangers.clear('disarmed', scope);
      changed();
    },
    disarm,
    follow,
    /** What the account holds, an entry on its way included. */
    position(scope: StrategyScope): number | undefined {
      const waiting = pending(scope);
      const isEntering = waiting && !waiting.order.close && isSameScope(waiting.scope, scope);
      return isEntering ? directionOf(waiting.order.side) * waiting.order.quantity : scope.position();
    },
    /** Sends the order that the signals of one moment ask for. */
    act(strategy: ChartStrategy, scope: StrategyScope, found: readonly StrategyMark[], look: Look): void {
      const armed = arming?.scope;
      const signals = armed && found.filter(signal => !predates(signal, armed));
      if (!signals?.length) return;
      const waiting = pending(scope);
      const position = scope.position();
      if (waiting) passOver(waiting, signals);
      else if (signals.length > 1)
        refuse(scope, 'BUY et SELL simultanés · aucun ordre envoyé.', position !== 0);
      else if (position === undefined) refuse(scope, 'Position inconnue · aucun ordre envoyé.', true);
      else place(strategy, scope, position, signals[0], look);
    },
  };
}
