import { makeCalmRun } from './calm';
import type { Dice } from './dice';
import { playOn } from './play';
import { makeRelayRun } from './relays/make';
import { relayStage } from './relays/stage';
import type { Play } from './types';
import { makeVevozudu } from './vevozudu/make';
import { openVevozudu } from './vevozudu/stage';

/** Makes the lines of a run. */
type Make = (dice: Dice) => string[];

/** How the runs of each broker are made, under faults and on calm days, and how they are played. */
export const brokers: Record<string, { make: Make; makeCalm: Make; play: Play }> = {
  ibkr: { make: makeRelayRun('ibkr'), makeCalm: makeCalmRun('ibkr'), play: playOn(relayStage('ibkr')) },
  rithmic: {
    make: makeRelayRun('rithmic'),
    makeCalm: makeCalmRun('rithmic'),
    play: playOn(relayStage('rithmic')),
  },
  vevozudu: { make: makeVevozudu, makeCalm: makeCalmRun('vevozudu'), play: playOn(openVevozudu) },
};
