/** An account as the service and its web pages know it; its money is in the book. */
export interface ServiceAccount {
  id: number;
  name: string;
  canTrade: boolean;
  isVisible: boolean;
  simulated: boolean;
  /** Only then is it among the active accounts. */
  active: boolean;
  /** The account value at which the firm liquidates it, and the daily loss limit (0: none). Only the web pages show them. */
  mll?: number;
  dll: number;
}

const usual = { canTrade: true, isVisible: true, simulated: true, active: true, dll: 0 };

/** The accounts of every user, as they are at the start. */
export const startingAccounts: (ServiceAccount & { balance: number })[] = [
  { ...usual, id: 4101, name: '50K-EVAL-4101', balance: 51_240.5, mll: 49_240.5, dll: 1000 },
  { ...usual, id: 4102, name: 'PRACTICE-4102', balance: 150_000, mll: 145_500 },
  { ...usual, id: 4103, name: '100K-EVAL-4103', balance: 100_000, mll: 97_000, dll: 2000 },
  { ...usual, id: 4104, name: 'LIVE-4104', balance: 12_500, simulated: false },
  { ...usual, id: 4105, name: '50K-LOCKED-4105', balance: 47_990, mll: 48_000, canTrade: false },
  { ...usual, id: 4106, name: '50K-HIDDEN-4106', balance: 50_000, mll: 48_000, isVisible: false },
];
