import { switchGroup } from './group';

/** Lasting faults of the browser under the desktop pages. */
export interface BrowserFaults {
  /** The Finviz sites may not be read, until the trader allows them. */
  withholdFinviz: boolean;
  /** The same of CNBC, the wires and Benzinga. */
  withholdNews: boolean;
  /** He says no when he is asked for them. */
  refuseFinviz: boolean;
  /** The browser can't ask him. */
  failPrompt: boolean;
  /** By how many ms the clock of a page that opens, also on the phone, is ahead of the market's. */
  clockAhead: number;
}

const sound: BrowserFaults = {
  withholdFinviz: false,
  withholdNews: false,
  refuseFinviz: false,
  failPrompt: false,
  clockAhead: 0,
};

/** The switches of the browser. */
export const browserSwitches = switchGroup({
  title: 'Browser',
  sound,
  labels: {
    withholdFinviz: 'Finviz not allowed yet',
    withholdNews: 'sources of news not allowed yet',
    refuseFinviz: 'the trader refuses it',
    failPrompt: 'the question fails',
    clockAhead: 'the device’s clock is ahead by ms; below 0 behind (reload the workstation)',
  },
});
