/*
 * Answers what idea and strategy code asks of a relay's page. The account is the first key,
 * whatever the chart shows, and a refusal is both told to the trader and returned.
 */
import type { RelayIdeaNeeds } from '../../src/brokers/venue/idea-routes';
import { createFlatEntries } from '../../src/ideas/accounts/flat-entry';
import { refused } from '../../src/trading/action-result';
import type { RelayPage } from './page';
import type { RelayWorld } from './world';

/** What the accounts of a relay need to serve ideas and strategy, without a group. */
export function ideaNeeds(
  { session }: RelayWorld,
  { frame, keys: [key], broker }: Pick<RelayPage, 'frame' | 'keys' | 'broker'>,
): RelayIdeaNeeds {
  return {
    chartAccount: () => key,
    context: () => broker.context(key, frame.market),
    listed: () => undefined,
    profiles: frame.profiles,
    grouped: () => false,
    busy: () => false,
    // The work starts at once, and its check answers yes each time.
    run: (_, work) => work(() => true),
    refuse(text) {
      frame.say(text);
      return refused(text);
    },
    entries: createFlatEntries(session),
  };
}
