/** What only a desktop has: relays and the logins of their providers. A phone never loads it. */
export { wireCTrader } from './brokers/wire-ctrader';
export { wireIbkrTrading } from './brokers/wire-ibkr-trading';
export { wireRelayVenues } from './brokers/wire-relay-venues';
export { wireRithmicTrading } from './brokers/wire-rithmic-trading';
export { wireUpdate } from './brokers/wire-update';
export { wireFinviz } from './data/wire-finviz';
export { wireDesktopNews } from './news/wire-desktop-news';
export { wireBrokerReplay } from './replay/wire-broker-replay';
