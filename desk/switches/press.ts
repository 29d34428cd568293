import { switchGroup } from './group';

const relay = [
  'sound',
  'no-stream',
  'silent',
  'broken',
  'oversized',
  'no-rights',
  'newsletters-only',
  'too-old',
] as const;
const socket = ['sound', 'policy', 'key-refused', 'never-opens', 'silent', 'echoes-key'] as const;
const feeds = ['sound', 'redirect', 'html', 'stall'] as const;

/** Lasting faults of the sources of news. */
export interface PressFaults {
  /** Nothing is reported but what is published by hand. */
  quiet: boolean;
  /** The news of the IBKR relay. */
  relay: (typeof relay)[number];
  /** Benzinga's own stream. */
  socket: (typeof socket)[number];
  feeds: (typeof feeds)[number];
  /** The wires and the translator have had enough requests. */
  quota: boolean;
}

const sound: PressFaults = { quiet: false, relay: 'sound', socket: 'sound', feeds: 'sound', quota: false };

/** The switches of the press. */
export const pressSwitches = switchGroup({
  title: 'News',
  sound,
  labels: {
    quiet: 'only stories published here',
    relay: { label: 'news of the relay', choices: relay },
    socket: { label: 'Benzinga socket', choices: socket },
    feeds: { label: 'public feeds', choices: feeds },
    quota: 'wires and translator out of quota',
  },
  actions: {
    publishStory: 'Publish a story',
    publishHostile: 'Publish a hostile story',
    withdrawStory: 'Withdraw the last one',
    cutNews: 'Cut the news streams',
  },
  links: {
    '/press/requests': 'Requests to the sources',
    '/press/dow-jones-simule.json': 'Postman collection of Dow Jones',
  },
});
