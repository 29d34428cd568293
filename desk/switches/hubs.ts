import { switchGroup } from './group';

/** Lasting faults of the hubs. */
export interface HubFaults {
  /** Connections stay open and say nothing more. */
  silent: boolean;
  refuseHandshake: boolean;
  /** Hub methods whose subscription is refused, such as "SubscribeContractMarketDepth". */
  refuse: string[];
  /** Trades arrive this much late, in ms of the played time. */
  lateTrades: number;
  /** Trades are held for a second and come newest first. */
  reorderTrades: boolean;
  /** Trades happen, but the hub never tells. */
  loseTrades: boolean;
}

const sound: HubFaults = {
  silent: false,
  refuseHandshake: false,
  refuse: [],
  lateTrades: 0,
  reorderTrades: false,
  loseTrades: false,
};

/** The switches of the hubs; an action hits all open connections, or all sessions. */
export const hubSwitches = switchGroup({
  title: 'Hubs',
  sound,
  labels: {
    silent: 'silent',
    refuseHandshake: 'refuse handshakes',
    refuse: { label: 'refuse', choices: ['SubscribeContractMarketDepth'] },
    loseTrades: 'lose trades',
    reorderTrades: 'reorder trades',
    lateTrades: 'Trades late by ms',
  },
  actions: {
    cut: 'Cut the socket',
    close: 'Close with notice',
    junk: 'Send junk',
    expire: 'End all sessions',
  },
});
