import type { Dice } from './dice';
import { playOn } from './play';
import { makeRelayRun } from './relays/make';
import { relayStage } from './relays/stage';
import type { Play } from './types';
import { makeVevozudu } from './vevozudu/make';
import { openVevozudu } from './vevozudu/stage';

/** How the runs of each broker are made and played. */
export const brokers: Record<string, { make(dice: Dice): string[]; play: Play }> = {
  ibkr: { make: makeRelayRun('ibkr'), play: playOn(relayStage('ibkr')) },
  rithmic: { make: makeRelayRun('rithmic'), play: playOn(relayStage('rithmic')) },
  vevozudu: { make: makeVevozudu, play: playOn(openVevozudu) },
};
