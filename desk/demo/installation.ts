import { randomUUID } from 'node:crypto';
import { version } from '../../package.json';
import type { PlayedClock } from '../page/clock';
import { describeNqMinutes, type NqMinutes, sampleYears } from '../samples/nq-minutes';
import type { ServiceWorld } from '../world';
import type { ChosenKeys } from './keys';

/** What the workstation finds at its first start, beyond a bare installation. */
export interface Furnishing {
  /** The demo account is remembered; so it is unless told otherwise. */
  signedIn: boolean;
  /** The providers' demo keys that are set. With all of them a window asks services all the time. */
  demoKeys: ChosenKeys;
  /** Trade proposals may pop up, as they do unless told otherwise. */
  proposals: boolean;
  /** The sample NQ archive is loaded. */
  sampleArchive: boolean;
}

/** What the desk tells a page that opens. */
export interface DeskFacts extends Omit<Furnishing, 'sampleArchive'> {
  clock: PlayedClock;
  version: string;
  /** Changes with every start of the desk and every new installation: what a browser session kept is over then. */
  run: string;
  sampleArchive?: NqMinutes;
}

/** The installation that the pages open in. */
export interface Installation {
  facts(): DeskFacts;
  /** Begins anew: bare, or with everything. */
  reinstall(bare: boolean): void;
}

/** Makes the installation that the desk starts with. */
export function createInstallation(
  { clock, faults }: Pick<ServiceWorld, 'clock' | 'faults'>,
  {
    signedIn = true,
    demoKeys = false,
    proposals = true,
    sampleArchive = false,
    scene,
  }: Partial<Furnishing> & { scene?: boolean },
): Installation {
  const archive = describeNqMinutes(clock.played.at, sampleYears(clock.played.at, scene));
  let now = { run: randomUUID(), signedIn, demoKeys, proposals, sampleArchive };
  return {
    facts: () => ({
      ...now,
      clock: { ...clock.played, at: clock.played.at + faults.browser.clockAhead },
      version,
      sampleArchive: now.sampleArchive ? archive : undefined,
    }),
    reinstall(bare) {
      now = { run: randomUUID(), signedIn: !bare, demoKeys: !bare, proposals, sampleArchive: !bare };
    },
  };
}
