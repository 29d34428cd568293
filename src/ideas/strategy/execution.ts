import { guard } from '../../shell/guard';
import { type ActionResult, unknown, unsent } from '../../trading/action-result';
import { directionOf } from '../../trading/sides';
import type { IdeaAccounts, StrategyScope } from '../accounts/types';
import type { Dangers } from './dangers';
import { type ChartStrategy, strategyOrder } from './definition';
import { biasObjection, closeApplies, entryApplies, isLate, predates } from './entry-validity';
import { type Arming, type FlatSignal, type Flight, isSameScope, isWithin, leftNoClose } from './flight';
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

/** The observation that found a signal. */
interface Look {
  biasFor: BiasFor;
  /** The time of the one before. */
  lookedAt: number;
  /** The signals are the bias's, which only opens. */
  opensOnly: boolean;
}

/** How long the position of an account may lag behind a market order that was accepted. */
const positionLag = 15_000;
/** For how long a position that shows after a signal counts as opened before it. */
const unseenSpan = 5000;
/** For how long a feed may be away before the trader must know that no signal closes his position. */
const feedPatience = 4000;
/** For how long a close that left nothing at the broker is repeated, how often, and when the trader is told. */
const exitPatience = 15_000;
const exitSpacing = 1500;
const exitWarning = 4000;

const contextLost = 'Automatisation désactivée après un changement de contexte.';
const closeDuringEntry = 'Signal de sortie reçu avant la confirmation de l’entrée.';
const closeBeforeSight = 'Signal de sortie reçu avant que la position ne soit visible.';
const closeBeforeArming = 'Signal de sortie d’une bougie close avant l’activation.';
const tooLate = 'Signal trop ancien · aucun ordre envoyé.';
const interrupted = 'Flux interrompu · aucun ordre envoyé.';
const failure = () => unknown('Résultat à vérifier avant de réarmer.');

/**
 * Turns signals into orders while it is armed, one at a time. It never arms or closes by itself, and repeats nothing
 * but a close of which nothing has left.
 */
export function createExecution({ getScope, send, readBias, dangers, say, changed }: ExecutionNeeds) {
  let arming: Arming | undefined;
  let flight: Flight | undefined;
  let flatSignal: FlatSignal | undefined;

  function disarm(): void {
    arming = flatSignal = undefined;
    if (flight?.failed) conclude(flight, flight.failed.result);
    changed();
  }

  /** The order that is on its way, or that the account doesn't show yet. */
  function pending(scope: StrategyScope): Flight | undefined {
    if (flight?.acceptedAt === undefined) return flight;
    const { before, order, acceptedAt } = flight;
    const isUnseen = isSameScope(flight.scope, scope) && (scope.position() ?? before) === before;
    if (isUnseen && isWithin(positionLag, acceptedAt, scope.now)) return flight;
    if (isUnseen && order.close)
      dangers.raise('close missed', scope, 'La fermeture n’apparaît pas sur le compte.');
    flight = undefined;
    return undefined;
  }

  /** Whether the armed scope may be sent to, or will be in a moment. */
  function isOpen(own: Arming, { permitted, now }: StrategyScope): boolean {
    own.interruptedAt = permitted ? undefined : (own.interruptedAt ?? now);
    return own.interruptedAt === undefined || isWithin(feedPatience, own.interruptedAt, now);
  }

  /** Disarms unless this is still the scope that the trader armed. */
  function follow(scope: StrategyScope | undefined): void {
    if (!arming) return;
    const { scope: armed, held } = arming;
    const isSame = isSameScope(armed, scope);
    arming.held = (isSame ? scope.position() : undefined) ?? held;
    if (isSame) pending(scope);
    if (isSame && isOpen(arming, scope)) {
      if (scope.position()) arming.heldAt = scope.now;
      findMissedClose(scope);
      if (flight?.failed) repeatClose(flight, flight.failed.result, flight.failed.at, scope);
      return;
    }
    // Only the trader starts a replay.
    end(arming, contextLost, scope?.state.replayTime !== undefined);
  }

  /**
   * Disarms without a click on its own switch. The trader learns of it, unless he has agreed to it and no position may
   * have lost its exit.
   */
  function end({ scope, held }: Arming, reason: string, isAgreed: boolean): void {
    const mayHold = held !== 0 || flight?.order.close === false;
    disarm();
    say(reason);
    if (mayHold) dangers.raise('disarmed', scope, reason);
    else if (!isAgreed) dangers.raise('stopped', scope, reason);
  }

  /** Ends what is armed while its scope is still there. */
  function stop(reason: string, isAgreed = false): void {
    if (!arming) return;
    const now = getScope();
    if (isSameScope(arming.scope, now)) arming.held = now.position() ?? arming.held;
    end(arming, reason, isAgreed);
  }

  /** A position that shows right after a signal against it was open already when that came. */
  function findMissedClose(scope: StrategyScope): void {
    if (!flatSignal) return;
    const { side, at } = flatSignal;
    const isOpposed = (scope.position() ?? 0) * directionOf(side) < 0;
    if (!isOpposed && isWithin(unseenSpan, at, scope.now)) return;
    flatSignal = undefined;
    if (isOpposed) dangers.raise('close missed', scope, closeBeforeSight);
  }

  /** Repeats a close of which nothing has left. For one that is under way too long the account itself rings. */
  function repeatClose(waiting: Flight, result: ActionResult, failedAt: number, scope: StrategyScope): void {
    const { order, startedAt, isTold } = waiting;
    const position = scope.position();
    if (position !== undefined && position * directionOf(order.side) >= 0) {
      flight = undefined;
      dangers.clear('close late', scope);
      say('La position est déjà fermée.');
      return;
    }
    if (!isWithin(exitPatience, startedAt, scope.now)) {
      conclude(waiting, result);
      return;
    }
    if (!isTold && !isWithin(exitWarning, startedAt, scope.now)) {
      waiting.isTold = true;
      dangers.raise('close late', scope, result.text);
    }
    if (!scope.permitted || isWithin(exitSpacing, failedAt, scope.now)) return;
    if (position) waiting.order = { ...order, quantity: Math.abs(position) };
    waiting.failed = undefined;
    transmit(waiting);
  }

  function finish(sent: Flight, result: ActionResult): void {
    const { scope, order, startedAt } = sent;
    const now = getScope()?.now ?? scope.now;
    const mayRepeat = order.close && scope.accountId !== undefined && leftNoClose(result);
    if (mayRepeat && arming === sent.arming && isWithin(exitPatience, startedAt, now)) {
      sent.failed = { result, at: now };
      say(`${result.text} Nouvel essai de la sortie…`);
    } else conclude(sent, result);
  }

  function conclude(sent: Flight, result: ActionResult): void {
    const { scope, order, missedClose } = sent;
    const text = result.text || 'Ordre transmis.';
    const isAccepted = result.outcome === 'accepted';
    sent.failed = undefined;
    // The simulated account never lags.
    if (isAccepted && scope.accountId !== undefined) sent.acceptedAt = getScope()?.now ?? scope.now;
    else flight = undefined;
    dangers.clear('close late', scope);
    // A result that comes after the arming has ended doesn't hide that.
    say(arming ? text : `Automatisation désactivée. ${text}`);
    // Whichever arming sent it: nobody knows what the account holds now.
    if (result.disarm || result.outcome === 'unknown') {
      disarm();
      dangers.raise('uncertain', scope, text);
    } else if (order.close && !isAccepted) dangers.raise('close missed', scope, text);
    else if (missedClose && isAccepted) dangers.raise('close missed', scope, closeDuringEntry);
  }

  function transmit(sent: Flight): void {
    const { order, time } = sent;
    const still = () =>
      guard('validity of an automatic order', () => {
        const scope = getScope();
        return (
          arming === sent.arming && isSameScope(sent.scope, scope) && scope.permitted && sent.applies(scope)
        );
      }) === true;
    const answer = guard('automatic order', () => ({ result: send(sent.scope, order, time, still) }));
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
    own: Arming,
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
    const wasExit = scope.accountId !== undefined && signal.time < (own.heldAt ?? 0);
    const isOld = wasExit || isLate(signal, lookedAt, scope);
    const objection = !order.close && (isOld ? tooLate : biasObjection(strategy, side, biasFor));
    if (objection) {
      say(objection);
      return;
    }
    const entry = { side, time, clock: scope.now, biasFor, immediate: true };
    const applies = (now: StrategyScope) =>
      order.close ? closeApplies(side, now) : entryApplies(strategy, entry, now, readBias);
    flight = { arming: own, scope, order, time, before, startedAt: scope.now, applies };
    if (scope.permitted) transmit(flight);
    else finish(flight, unsent(interrupted));
    entry.immediate = false;
  }

  function refuse(scope: StrategyScope, text: string, mayHold: boolean): void {
    say(text);
    if (mayHold) dangers.raise('close missed', scope, text);
  }

  /** Notes signals that closed nothing, as the account looked flat. */
  function passFlat(scope: StrategyScope, signals: readonly StrategyMark[]): void {
    if (arming && scope.accountId !== undefined && signals.length === 1)
      flatSignal = { side: signals[0].side, at: scope.now };
  }

  return {
    get armed(): StrategyScope | undefined {
      return arming?.scope;
    },
    arm(scope: StrategyScope): void {
      arming = { scope, held: scope.position() };
      for (const danger of ['disarmed', 'stopped'] as const) dangers.clear(danger, scope);
      changed();
    },
    disarm,
    /** Another window has ended what was armed: the trader may not be looking at this one. */
    stop: (reason: string) => stop(reason),
    /** The trader has agreed to a change that ends it, and that comes now. */
    leave: () => stop(contextLost, true),
    follow,
    passFlat,
    /** What the account holds, an entry on its way included. */
    position(scope: StrategyScope): number | undefined {
      const waiting = pending(scope);
      const isEntering = waiting && !waiting.order.close && isSameScope(waiting.scope, scope);
      return isEntering ? directionOf(waiting.order.side) * waiting.order.quantity : scope.position();
    },
    /** Sends the order that the signals of one moment ask for. */
    act(strategy: ChartStrategy, scope: StrategyScope, found: readonly StrategyMark[], look: Look): void {
      if (!arming) return;
      const own = arming;
      // While the account can't be read its last position still has its exit: a close opens nothing.
      const position = scope.position() ?? (own.held || undefined);
      const closes = ({ side }: StrategyMark) => !look.opensOnly && (position ?? 0) * directionOf(side) < 0;
      const signals = found.filter(
        signal => !predates(signal, own.scope, position === undefined || closes(signal)),
      );
      if (!signals.length) {
        if (found.some(closes)) refuse(scope, closeBeforeArming, true);
        return;
      }
      const waiting = pending(scope);
      if (waiting) passOver(waiting, signals);
      else if (signals.length > 1)
        refuse(scope, 'BUY et SELL simultanés · aucun ordre envoyé.', position !== 0);
      else if (position === undefined)
        refuse(scope, 'Position inconnue · aucun ordre envoyé.', !look.opensOnly);
      else {
        if (look.opensOnly) flatSignal = undefined;
        else if (position === 0) passFlat(scope, signals);
        place(own, strategy, scope, position, signals[0], look);
      }
    },
  };
}
