import { isTrading } from '../../desk/market/trading-days';
import { createHubs, type HubSocket } from '../../desk/vevozudu/hubs';
import { respond } from '../../desk/vevozudu/vevozudu';
import type { ServiceWorld } from '../../desk/world';
import { type Owner, outside, type PlayedTime } from '../played-time';

/** What goes wrong between the browser and VevozudU. */
export interface LineFaults {
  /** So many more placements are sent twice by the browser, which shows only the second answer. */
  repeats: number;
  /** Hubs can't be reached. */
  hubsDown: boolean;
  /** How long a request takes, there and back. */
  roundTrip: number;
  /** Requests about this account get no answer. */
  hushed?: number;
}

/** Slower than in the panel's own world: many runs have to pass. */
const hubPace = 100;
const closed = {
  status: 200,
  text: JSON.stringify({ success: false, errorCode: 5, errorMessage: 'Outside of trading hours.' }),
};
const pause = (ms: number) => new Promise<void>(done => void setTimeout(done, ms));

/** The way from the windows to VevozudU: their `fetch` and `WebSocket`. */
export function connectVevozudu(
  world: ServiceWorld,
  time: PlayedTime,
  /** Hears of each request that reaches VevozudU. */
  arrive: (path: string, body: Record<string, unknown>, owner: Owner) => void,
) {
  const hubs = time.as(outside, () => createHubs(world, hubPace));
  const faults: LineFaults = { repeats: 0, hubsDown: false, roundTrip: 20 };
  const open = new Set<Socket>();

  class Socket extends EventTarget {
    static readonly OPEN = 1;
    readyState = 0;
    readonly owner = time.owner();
    private page?: ReturnType<typeof hubs.connect>;
    private readonly hubEnd: HubSocket = {
      send: text => this.arrive(() => this.tell('message', { data: text })),
      close: () => this.arrive(() => this.end()),
      terminate: () => this.arrive(() => this.end()),
    };

    constructor(address: string) {
      super();
      open.add(this);
      const hub = faults.hubsDown ? 503 : time.as(outside, () => hubs.find(address));
      if (typeof hub === 'number') {
        this.arrive(() => this.end());
        return;
      }
      this.page = time.as(outside, () => hubs.connect(this.hubEnd, hub));
      this.arrive(() => {
        this.readyState = 1;
        this.tell('open');
      });
    }
    send(text: string): void {
      time.later(outside, 0, () => open.has(this) && this.page?.receive(text));
    }
    close(): void {
      this.readyState = 2;
      this.arrive(() => this.end());
    }
    /** The other end goes away without a word. */
    drop(): void {
      open.delete(this);
      hubs.disconnect(this.hubEnd);
    }
    private tell(type: string, more = {}): void {
      if (open.has(this) && this.readyState < 2) this.dispatchEvent(Object.assign(new Event(type), more));
    }
    private arrive(run: () => void): void {
      time.later(this.owner, 0, run);
    }
    private end(): void {
      if (!open.has(this)) return;
      this.drop();
      this.readyState = 3;
      this.dispatchEvent(new Event('close'));
    }
  }

  /** A request that has left arrives, whatever becomes of its window. */
  async function carry(path: string, body: string, authorization: string, owner: Owner) {
    await pause(faults.roundTrip / 2);
    const isRepeated = path === '/Order/place' && faults.repeats > 0;
    if (isRepeated) {
      faults.repeats--;
      arrive(path, JSON.parse(body), owner);
      await respond(world, path, body, authorization);
    }
    arrive(path, JSON.parse(body), owner);
    // The simulated service takes closes at any hour. The real one may not.
    const isClosed = path === '/Position/closeContract' && !isTrading(time.now());
    const answer = isClosed ? closed : await respond(world, path, body, authorization);
    await pause(faults.roundTrip / 2);
    return answer;
  }

  function fetch(address: string, { body, headers, signal }: RequestInit): Promise<Partial<Response>> {
    const path = new URL(address).pathname.replace(/^\/api/, '');
    const { Authorization } = headers as Record<string, string>;
    const owner = time.owner();
    return time.request(signal, async () => {
      if (faults.hushed && JSON.parse(String(body)).accountId === faults.hushed) return 'silence';
      const answer = await carry(path, String(body), Authorization, owner);
      if (!answer) return 'silence';
      return answer.status ? answer : 'cut';
    });
  }

  return {
    faults,
    fetch,
    WebSocket: Socket,
    /** Ends all connections to the hubs. */
    cut(): void {
      for (const socket of open) socket.close();
    },
    closed(owner: Owner): void {
      for (const socket of open) if (socket.owner === owner) socket.drop();
    },
  };
}
