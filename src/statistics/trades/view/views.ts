export { setupTradeJournal } from '../journal/journal-dialog';
export { setupAccountStats } from './account-stats';
export { setupReplayStats } from './replay-stats';
