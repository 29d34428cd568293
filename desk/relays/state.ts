import type { Faults } from '../faults';

/** A relay program that runs on the trader's computer. */
export interface RunningRelay {
  code: string;
  mode: 'paper' | 'live';
  orders: boolean;
}

/** The ports on which the simulated relays listen. */
export const relayPorts = {
  ibkr: 8765,
  rithmic: 8766,
  secondRithmic: 8767,
  charts: 8776,
  replay: 8777,
} as const;

/** The version of the IBKR relay, and of the one that is too old. */
export const relayVersion = { current: '2.20.574', old: '2.20.530' } as const;

/** The relays that run; each start brings another code. */
export class RelayState {
  readonly running = new Map<number, RunningRelay>();
  private started = 0;

  constructor(faults: Faults) {
    // The trader has started them by hand: their windows show the codes, here the page of the faults does.
    for (const port of [relayPorts.ibkr, relayPorts.rithmic, relayPorts.secondRithmic])
      this.start(port, { orders: true });
    faults.onAction(action => {
      if (action === 'recode') for (const [port, relay] of this.running) this.start(port, relay);
      const ibkr = this.running.get(relayPorts.ibkr);
      if (action === 'switchMode' && ibkr) ibkr.mode = ibkr.mode === 'live' ? 'paper' : 'live';
    });
  }

  start(port: number, { mode = 'paper', orders = false }: Partial<RunningRelay> = {}): RunningRelay {
    const name = port === relayPorts.rithmic || port === relayPorts.secondRithmic ? 'RITHMIC' : 'IBKR';
    const relay = { code: `${name}-${port}-CODE-${1000 + ++this.started}`, mode, orders };
    this.running.set(port, relay);
    return relay;
  }

  /** The codes as the windows of the relays show them. */
  codes(): Record<string, string> {
    return Object.fromEntries(Array.from(this.running, ([port, { code }]) => [port, code]));
  }
}
