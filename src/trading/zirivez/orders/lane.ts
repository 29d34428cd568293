import { pause } from '../../../shell/abortable';
import { after } from '../../../shell/worker-clock';
import { type ActionResult, accepted, refused, unknown, unsent } from '../../action-result';
import { approveOrder } from '../../risk/orders/check-order';
import { biasCancellation, biasChanged, ReviewNeeded, RiskOrderBlock } from '../../risk/orders/order-block';
import { accountLine, available, mayExit, tell } from '../account/availability';
import type { Core, ExitUnderWay, InventoryRead } from '../account/state';
import { isSessionEnd, signedOut } from '../account/under-session';
import { scopeLabel } from '../records';
import { exitTime, lateTime, touchTime } from '../times';
import type { Refusal, ZirivezScope } from '../types';
import { noteAwake } from './awake';
import { noteExit, noteFollower } from './followed-exit';
import { occupy, timeLeft } from './hold';
import { type EntryApproval, type Turn, WriteFailure } from './turn';

/** What an operation has done. */
export type Done = Omit<ActionResult, 'outcome'> & {
  /** It found nothing to do. */
  idle?: boolean;
  /** It stopped short of its aim, and will be tried again. */
  unfinished?: boolean;
  /** An exit that has left the position to another close, which is on its way. */
  follows?: boolean;
};

/** Why an operation no longer leaves, though nothing has failed. */
export class Withdrawn extends Error {}

/** Why nothing starts on an account that is busy, stale or not allowed. */
export const accountUnavailable = 'Compte VevozudU indisponible pour cet ordre.';

const answerAwaited =
  'Le dernier ordre attend encore sa réponse. Vérifie VevozudU avant d’en envoyer un autre.';

const protectionUnavailable =
  'Attends la synchronisation de la position VevozudU et vérifie que le compte autorise les modifications.';

/** Why a close doesn't start now. */
export const exitUnavailable = (core: Core): string =>
  core.lane.exits || core.connection?.manualClose
    ? 'La demande de fermeture est en cours.'
    : 'La fermeture au marché est indisponible pour ce compte.';

/** Tells the trader of a refusal before any operation, and answers it. */
export function refuse(core: Core, refusal: string | Refusal): ActionResult {
  const { error, reviewed } = typeof refusal === 'string' ? { error: refusal, reviewed: undefined } : refusal;
  tell(core, error, 'warn');
  return refused(error, { reviewed });
}

/** Calls back everything that hasn't left, and closes an open question. */
export function withdraw(core: Core, reason: string): void {
  const { withdrawal } = core.lane;
  core.lane.withdrawal = new AbortController();
  withdrawal.abort(new Withdrawn(reason));
  core.services.dismissReview();
}

/** The turn of an operation that an exit may call back. */
export const newTurn = (core: Core, scope: ZirivezScope, protection = false): Turn => ({
  core,
  scope,
  protection,
  signal: core.lane.withdrawal.signal,
});

/** What the end of the session has cut off, in words: only an exit starts anew by itself. */
function signedOutText({ exit, protection }: Turn): string {
  if (exit && protection)
    return 'La session VevozudU a pris fin avant la fermeture : nouvel essai dès qu’elle revient.';
  if (exit?.isSignedOut)
    return 'La session VevozudU a pris fin avant la fermeture. Si celle-ci ne repart pas seule dans les 10 s, relance-la.';
  return signedOut;
}

/** What a failure means for the trader. A refusal by the account's rules also opens its dialog. */
export function failureResult(turn: Turn, error: unknown): ActionResult {
  const { core, signal, progress = '' } = turn;
  if (error instanceof WriteFailure && error.outcome === 'unknown')
    return unknown(`Résultat à vérifier sur VevozudU avant de réarmer.${progress}`);
  const isSignedOut = isSessionEnd(error);
  const cause = signal.aborted && !isSignedOut && !(error instanceof WriteFailure) ? signal.reason : error;
  const reason = isSignedOut ? signedOutText(turn) : readable(cause);
  const text = `${reason}${progress}`;
  const reviewed = cause instanceof RiskOrderBlock || text === biasCancellation || undefined;
  if (cause instanceof RiskOrderBlock) core.services.showRiskBlock(cause.biasReview ?? text);
  // Some of it stands, so it is neither refused nor done.
  if (progress) return unknown(text, { reviewed });
  return (cause instanceof Withdrawn || text === biasCancellation ? unsent : refused)(text, { reviewed });
}

/** The browser words a request that never arrived in English. */
export function readable(error: unknown): string {
  const spoken = error instanceof Error && !(error instanceof TypeError) && error.message;
  return spoken || 'VevozudU ne répond pas. Vérifie la connexion.';
}

/** Makes the one result of an operation and tells it. What happens by itself is told for every account. */
async function report(turn: Turn, work: Promise<Done>, automatic = false): Promise<ActionResult> {
  const { core, scope } = turn;
  const linked = scope.role === 'linked';
  let result: ActionResult;
  let line: string | undefined;
  let isFollower = false;
  let failure: unknown;
  try {
    const { idle, unfinished, follows = false, text, ...more } = await work;
    isFollower = follows;
    result = (unfinished ? unknown : idle ? unsent : accepted)(text, more);
  } catch (error) {
    failure = error;
    result = failureResult(turn, error);
    if (error instanceof WriteFailure && error.outcome === 'unknown')
      line = `Résultat à vérifier sur VevozudU · ${scopeLabel(scope)}. Consulte les ordres et positions avant de renvoyer.${turn.progress ?? ''}`;
  }
  if (isFollower) noteFollower(turn);
  else if (turn.exit) noteExit(turn, result, failure);
  const tone = result.outcome === 'accepted' && !result.disarm ? '' : 'warn';
  if (automatic || !linked) core.services.message(line ?? accountLine(scope, result.text), tone);
  core.after.operation();
  return result;
}

/** Runs an attempt; if it meets a bias warning, asks the trader with nothing held, then runs it once more. */
export async function withReview<Value>(
  { core, signal }: Turn,
  approval: EntryApproval,
  attempt: () => Promise<Value>,
): Promise<Value> {
  try {
    return await attempt();
  } catch (error) {
    if (!(error instanceof ReviewNeeded)) throw error;
    signal.throwIfAborted();
    core.after.operation();
    await approveOrder({ warning: error.warning }, approval, core.services.reviewBias);
    signal.throwIfAborted();
    return attempt();
  }
}

const noteClick = ({ services, accountId }: Core, { contract }: ZirivezScope) =>
  services.lastClicks.note(accountId, contract.id);

/** Runs what may open or add to a position, inside the account's lock and subject to its pause. */
export async function runEntry(
  turn: Turn,
  approval: EntryApproval,
  commit: () => Promise<Done>,
): Promise<ActionResult> {
  const { core, scope } = turn;
  if (!available(core, scope)) return refuse(core, accountUnavailable);
  if (core.sent.some(({ answer }) => answer === 'awaited')) return refuse(core, answerAwaited);
  noteClick(core, scope);
  async function attempt(): Promise<Done> {
    if (!available(core, scope)) throw new Error(biasChanged);
    return occupy(turn, commit, { lock: 'entry' });
  }
  return report(turn, withReview(turn, approval, attempt));
}

/** Runs a change of working orders; with `lock`, after the entries of other windows. */
export async function runChange(turn: Turn, work: () => Promise<Done>, lock = false): Promise<ActionResult> {
  const { core, scope, protection } = turn;
  if (!available(core, scope, protection))
    return refuse(core, protection ? protectionUnavailable : accountUnavailable);
  noteClick(core, scope);
  return report(turn, occupy(turn, work, { lock: lock ? 'exit' : undefined }));
}

/** How an exit comes about. */
export interface ExitOptions {
  /** The page's own guards ask for it; a live account allows that too. */
  automatic?: boolean;
  readAhead?: InventoryRead;
  /** When the session ends before its close could leave, it starts anew with the next one. By default the trader's do. */
  startsAnew?: boolean;
}

/** For how many ms after its click an exit may start anew, and how often it looks for the new session. */
const renewalTime = 10_000;
const renewalLook = 50;

/** The account on the same contract under a new session, once an exit may start there. */
async function renewedScope(
  core: Core,
  { token, contract }: ZirivezScope,
  { automatic, until, isWanted }: { automatic: boolean; until: number; isWanted(): boolean },
): Promise<ZirivezScope | undefined> {
  while (performance.now() < until && isWanted()) {
    const scope = core.connection?.scope;
    const isRenewed = scope && scope.token !== token && scope.contract.id === contract.id;
    if (isRenewed && mayExit(core, scope, automatic)) return scope;
    await pause(renewalLook);
  }
  return undefined;
}

/**
 * Runs a close. One that the end of the session has cut off starts anew, once: it looks again at what is open, and gives
 * way to whatever the trader has asked for since.
 */
export async function runExit(
  core: Core,
  scope: ZirivezScope,
  work: (turn: Turn) => Promise<Done>,
  options: ExitOptions = {},
): Promise<ActionResult> {
  const { automatic = false, startsAnew = !automatic } = options;
  if (!mayExit(core, scope, automatic)) return refuse(core, exitUnavailable(core));
  const until = performance.now() + renewalTime;
  const isWanted = automatic ? () => true : noteClick(core, scope);
  noteAwake(core);
  const own: ExitUnderWay = {
    askedAt: performance.now(),
    automatic,
    // Inside a VevozudU page each write needs the trader's own confirmation.
    startsAnew: startsAnew && !core.services.authorizeWrite,
  };
  const result = await exitOnce(core, scope, work, own, options);
  const renewed = own.isSignedOut && (await renewedScope(core, scope, { automatic, until, isWanted }));
  return renewed ? runExit(core, renewed, work, { ...options, startsAnew: false }) : result;
}

/** Calls back whatever hasn't left, and waits only a while for a request that is on the wire. */
async function exitOnce(
  core: Core,
  scope: ZirivezScope,
  work: (turn: Turn) => Promise<Done>,
  own: ExitUnderWay,
  { automatic = false, readAhead }: ExitOptions,
): Promise<ActionResult> {
  const { lane } = core;
  const { askedAt } = own;
  const leaveBy = askedAt + exitTime;
  const { signal } = new AbortController();
  const before = lane.exits;
  let end = () => {};
  const ended = new Promise<void>(resolve => {
    end = resolve;
  });
  lane.exits = ended;
  const turn: Turn = { core, scope, protection: automatic, signal, leaveBy, askedAt: Date.now(), exit: own };
  const alarms = [touchTime, lateTime].map(ms => after(ms, core.after.guard));
  async function exit(): Promise<Done> {
    try {
      if (before) await Promise.race([before, pause(timeLeft(leaveBy))]);
      lane.exit = own;
      withdraw(core, 'Ordre non envoyé : une fermeture de position passe en priorité.');
      if (lane.running) await Promise.race([lane.running, pause(timeLeft(leaveBy))]);
      return await occupy(turn, () => work(turn), { lock: 'exit', readAhead });
    } catch (error) {
      own.isSignedOut = own.startsAnew && isSessionEnd(error);
      throw error;
    } finally {
      if (lane.exit === own) lane.exit = undefined;
      if (lane.exits === ended) lane.exits = undefined;
      end();
      for (const cancel of alarms) cancel();
    }
  }
  return report(turn, exit(), automatic);
}
