import { spoiledAnswer } from '../words';
import type { RelayWorld } from './world';

const paths: Record<string, Record<string, string[]>> = {
  ibkr: {
    lists: ['/ibkr-account'],
    place: ['/ibkr-order:send', '/ibkr-order:direct', '/ibkr-order:bracket'],
    preview: ['/ibkr-order:preview'],
    cancel: ['/ibkr-order:cancel'],
    close: ['/ibkr-order:close', '/ibkr-order:reverse'],
  },
  rithmic: {
    lists: ['/rithmic-snapshot'],
    place: ['/rithmic-order'],
    preview: ['/rithmic-accounts'],
    cancel: ['/rithmic-cancel', '/rithmic-cancel-contract'],
    close: ['/rithmic-flat', '/rithmic-flat-protected', '/rithmic-reverse'],
  },
};

/** What goes wrong at a relay. Whatever ends by itself says after how many seconds. */
export function weather(
  { world, programs, time, line }: RelayWorld,
  relay: string,
): Record<string, (words: string[]) => void> {
  const { faults, broker } = world;
  const port = relay === 'ibkr' ? 8765 : 8766;
  const after = (seconds: string, run: () => void) => time.later(time.outside, Number(seconds) * 1000, run);
  return {
    /** `fail lists 500 30`: these answers fail for so many seconds. */
    fail([where, how, seconds]) {
      const lasting = paths[relay][where].map(path => ({ path, ...spoiledAnswer(how) }));
      faults.answers.unshift(...lasting);
      after(seconds, () => {
        faults.answers = faults.answers.filter(known => !lasting.includes(known as (typeof lasting)[0]));
      });
    },
    /** `spoil close 500 done`: the next such answer alone; with `done` the relay has carried the request out. */
    spoil([where, how, done]) {
      for (const path of paths[relay][where])
        faults.answers.unshift({ path, times: 1, ...spoiledAnswer(how, done) });
    },
    /** `down 10`: nothing answers at the relay's port. */
    down([seconds]) {
      faults.relays.down = true;
      after(seconds, () => {
        faults.relays.down = false;
      });
    },
    /** `tws 10`: TWS is closed behind its relay. */
    tws([seconds]) {
      faults.relays.twsClosed = true;
      after(seconds, () => {
        faults.relays.twsClosed = false;
      });
    },
    /** `unlist 12`: the relay's list lacks the account for so many seconds. */
    unlist([seconds]) {
      faults.relays.unlisted = true;
      after(seconds, () => {
        faults.relays.unlisted = false;
      });
    },
    /** The relay starts again, with another code. */
    restart() {
      programs.state.start(port, programs.state.running.get(port));
    },
    /** `cancels 5000`: a cancel takes so many ms from now on. */
    cancels([ms]) {
      faults.relayOrders.cancelDelay = Number(ms);
    },
    /** TWS takes no exit beside open orders from now on. */
    lone() {
      faults.relayOrders.loneExits = true;
    },
    /** `flats 3000`: the Rithmic relay closes so many ms after its answer from now on. */
    flats([ms]) {
      faults.relayOrders.slowFlat = Number(ms);
    },
    /** `slow 1500`: orders wait so many ms for their fill from now on. */
    slow([ms]) {
      faults.broker.fillDelay = Number(ms);
    },
    /** `parts 1`: so many contracts a fill, half a second apart. */
    parts([most]) {
      Object.assign(faults.broker, { partialFills: Number(most), fillDelay: Number(most) && 500 });
    },
    way([ms]) {
      line.roundTrip = Number(ms);
    },
    /** `price -6`: the market jumps by so many points. */
    price([points]) {
      broker.moveBy(Number(points));
    },
  };
}
