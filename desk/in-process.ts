import { createHubs, type HubSocket } from './vevozudu/hubs';
import { respond } from './vevozudu/vevozudu';
import type { ServiceWorld } from './world';

/** How long things take on the way, in ms. Frames of one connection never pass each other. */
export interface Travel {
  /** A request, there and back. */
  request(): number;
  /** A frame from a hub. */
  frame(): number;
}

const pause = (ms: number) => new Promise(done => setTimeout(done, ms));
const instant: Travel = { request: () => 0, frame: () => 0 };

/**
 * The VevozudU service without a network, for tests that own the clock: a `fetch` and a `WebSocket` that reach the
 * world of this process.
 */
export function connectInProcess(world: ServiceWorld, travel: Travel = instant) {
  const hubs = createHubs(world);
  /** Sockets that are not closed. */
  const open = new Set<InProcessSocket>();

  class InProcessSocket extends EventTarget {
    static readonly OPEN = 1;
    readyState = 0;
    private arrival = 0;
    private readonly page?: ReturnType<typeof hubs.connect>;
    /** The far end, as the hub holds it. */
    private readonly hubEnd: HubSocket = {
      send: text => this.arrive(() => this.tell('message', { data: text })),
      close: () => this.arrive(() => this.end()),
      terminate: () => this.end(),
    };

    constructor(address: string) {
      super();
      open.add(this);
      const hub = hubs.find(address);
      if (typeof hub === 'number') {
        this.arrive(() => this.end());
        return;
      }
      this.page = hubs.connect(this.hubEnd, hub);
      this.arrive(() => {
        this.readyState = 1;
        this.tell('open');
      });
    }

    send(text: string): void {
      setTimeout(() => open.has(this) && this.page?.receive(text));
    }

    close(): void {
      this.readyState = 2;
      setTimeout(() => this.end());
    }

    private tell(type: string, more = {}): void {
      if (open.has(this) && this.readyState < 2) this.dispatchEvent(Object.assign(new Event(type), more));
    }

    private arrive(run: () => void): void {
      this.arrival = Math.max(this.arrival, Date.now() + travel.frame());
      setTimeout(run, this.arrival - Date.now());
    }

    private end(): void {
      if (!open.delete(this)) return;
      hubs.disconnect(this.hubEnd);
      this.readyState = 3;
      this.dispatchEvent(new Event('close'));
    }
  }

  return {
    open,
    broker: world.broker,
    WebSocket: InProcessSocket,
    async fetch(address: string, { body, headers, signal }: RequestInit): Promise<Response> {
      signal?.throwIfAborted();
      const path = new URL(address).pathname.replace(/^\/api/, '');
      const { Authorization } = headers as Record<string, string>;
      const cancelled = new Promise<never>((_, reject) => {
        signal?.addEventListener('abort', () => reject(signal.reason), { once: true });
      });
      const answered = async () => {
        const way = travel.request() / 2;
        if (way) await pause(way);
        const answer = await respond(world, path, String(body), Authorization);
        if (way) await pause(way);
        if (answer?.status === 0) throw new TypeError('Failed to fetch');
        const dated = { Date: new Date(world.clock.now()).toUTCString() };
        return answer ? new Response(answer.text, { status: answer.status, headers: dated }) : cancelled;
      };
      return Promise.race([answered(), cancelled]);
    },
    stop: hubs.stop,
  };
}
