/** How the automation proposes trades. */
export interface AutomationSettings {
  enabled: boolean;
  audio: boolean;
  popup: boolean;
  /** A winning position may be added to. */
  reinforce: boolean;
  /** Seconds between two analyses. */
  interval: number;
  /** Minutes, rising. */
  horizons: readonly number[];
  /** Least reward for one of risk. */
  rr: number;
  /** Least share of targets before the stop, and least lead over break-even, in per cent. */
  minimum: number;
  edge: number;
  /** Of the whole position. */
  maxContracts: number;
  /** Most risk of a trade, in per cent of the equity and of the loss cushion. */
  riskPercent: number;
  cushionPercent: number;
  /** Round trip of one contract, in dollars and in ticks. */
  commission: number;
  slippage: number;
}

/** The automation until the trader chooses otherwise. */
export const automationDefaults: Readonly<AutomationSettings> = Object.freeze({
  enabled: true,
  audio: false,
  popup: true,
  reinforce: true,
  interval: 30,
  horizons: [5, 10, 15, 30, 60, 120, 240],
  rr: 1.5,
  minimum: 50,
  maxContracts: 3,
  riskPercent: 0.25,
  cushionPercent: 5,
  commission: 1.27,
  slippage: 2,
  edge: 2,
});

const switches = ['enabled', 'audio', 'popup', 'reinforce'] as const;
const bounds = [
  ['interval', 10, 600],
  ['rr', 1, 5],
  ['minimum', 5, 95],
  ['maxContracts', 1, 100],
  ['riskPercent', 0.01, 20],
  ['cushionPercent', 0.1, 20],
  ['commission', 0, 1000],
  ['slippage', 0, 100],
  ['edge', 0, 20],
] as const;

const isHorizon = (minutes: number) => Number.isInteger(minutes) && minutes >= 1 && minutes <= 240;
const isHorizonList = (list: readonly number[]) => list.length >= 1 && list.length <= 10;

/** Settings from anything that was stored: what is missing or out of its bounds is as by default. */
export function automationSettings(value?: unknown): AutomationSettings {
  const given = (value ?? {}) as Partial<Record<keyof AutomationSettings, unknown>>;
  const settings = { ...automationDefaults };
  for (const name of switches) if (typeof given[name] === 'boolean') settings[name] = given[name];
  for (const [name, least, most] of bounds) {
    const asked = given[name];
    if (typeof asked === 'number' && asked >= least && asked <= most) settings[name] = asked;
  }
  settings.maxContracts = Math.floor(settings.maxContracts);
  const horizons = Array.isArray(given.horizons)
    ? [...new Set<number>(given.horizons.filter(isHorizon))]
    : [];
  if (isHorizonList(horizons)) settings.horizons = horizons.sort((a, b) => a - b);
  return settings;
}

/** The horizons in a typed text; nothing unless all of them can be used. */
export function typedHorizons(text: string): number[] | undefined {
  const horizons = text
    .split(/[,;\s]+/)
    .filter(Boolean)
    .map(Number);
  return isHorizonList(horizons) && horizons.every(isHorizon) ? horizons : undefined;
}
