/** The pillars of an economy, in the order of every list. */
export const macroPillars = {
  growth: 'Croissance et activité',
  jobs: 'Emploi',
  inflation: 'Inflation',
  rates: 'Banques centrales',
};

/** One pillar of an economy. */
export type Pillar = keyof typeof macroPillars;

/** How far the analysis looks. */
export type MacroHorizon = 'short' | 'medium' | 'long';

/** The window of data and the half-life of a figure in days, and the points of each pillar. */
export interface HorizonConfig {
  label: string;
  days: number;
  halfLife: number;
  weights: Record<Pillar, number>;
}

/** The three horizons. */
export const macroHorizons: Record<MacroHorizon, HorizonConfig> = {
  short: {
    label: 'Court terme · 1–7 jours',
    days: 7,
    halfLife: 3,
    weights: { growth: 40, jobs: 20, inflation: 25, rates: 15 },
  },
  medium: {
    label: 'Moyen terme · 1–3 mois',
    days: 90,
    halfLife: 45,
    weights: { growth: 45, jobs: 20, inflation: 20, rates: 15 },
  },
  long: {
    label: 'Long terme · 6–12 mois',
    days: 365,
    halfLife: 180,
    weights: { growth: 50, jobs: 20, inflation: 20, rates: 10 },
  },
};

/** The horizon of this name; the short one for anything else. */
export const macroHorizon = (name: unknown): MacroHorizon =>
  name === 'medium' || name === 'long' ? name : 'short';
