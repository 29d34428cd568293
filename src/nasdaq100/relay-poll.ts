import { RelayError } from '../feeds/relays/relay-error';
import { askRelay, ibkrPorts, ibkrRelayCode, ibkrRelaySessionKey } from '../feeds/relays/relay-http';
import { host } from '../shell/host';

const pause = 15_000;

/** What is asked of the IBKR relay on the trader's computer, and what the trader reads when it fails. */
export interface RelayPollNeeds<Reply> {
  path: string;
  /** How long an answer may take. */
  limit: number;
  /** How long to wait after a failure; at least as long as after an answer. */
  failurePause?: number;
  /** Makes sense of an answer; fails with a `RelayError` for the trader. */
  parse(answer: Response): Promise<Reply>;
  texts: { noCode: string; late: string; failed: string };
  /** Asks for a panel pass. */
  update(): void;
}

/** One question to the relay, put again and again while somebody reads its answer. */
export interface RelayPoll<Reply> {
  /** The last answer, until one fails. */
  readonly reply?: Reply;
  /** Why there is no answer; empty when nothing went wrong. */
  readonly problem: string;
  /** Asks when it is time; never waits. */
  ask(): void;
  /** Puts the next question so many ms from now. */
  hurry(ms: number): void;
  /** Gives up the running question and forgets the answer. */
  drop(): void;
}

/** Prepares a question to the relay. Another code of the relay starts everything anew. */
export function createRelayPoll<Reply>(needs: RelayPollNeeds<Reply>): RelayPoll<Reply> {
  const { path, limit, failurePause = pause, parse, texts, update } = needs;
  let running: AbortController | undefined;
  let reply: Reply | undefined;
  let problem = '';
  let next = 0;

  async function read(cancelled: AbortSignal): Promise<Reply> {
    const code = await ibkrRelayCode();
    if (!code) throw new RelayError(texts.noCode);
    const late = AbortSignal.timeout(limit);
    const signal = AbortSignal.any([cancelled, late]);
    try {
      return await parse(await askRelay({ port: ibkrPorts.main, path, code, signal }));
    } catch (error) {
      if (error instanceof RelayError) throw error;
      throw new RelayError(late.aborted ? texts.late : texts.failed);
    }
  }

  async function start(): Promise<void> {
    const own = new AbortController();
    running = own;
    next = Date.now() + pause;
    const [found, failure] = await read(own.signal).then(
      answer => [answer, ''] as const,
      error => [undefined, error instanceof RelayError ? error.message : texts.failed] as const,
    );
    if (running !== own) return;
    running = undefined;
    reply = found;
    problem = failure;
    if (failure && failurePause > pause) next = Date.now() + failurePause;
    update();
  }

  function drop(): void {
    running?.abort();
    running = undefined;
    reply = undefined;
  }

  host().storage.onChanged.addListener((changes, area) => {
    if (area !== 'session' || !(ibkrRelaySessionKey in changes)) return;
    drop();
    problem = '';
    next = 0;
    update();
  });

  return {
    get reply() {
      return reply;
    },
    get problem() {
      return problem;
    },
    ask() {
      if (!running && Date.now() >= next) void start();
    },
    hurry(ms) {
      next = Date.now() + ms;
    },
    drop,
  };
}
