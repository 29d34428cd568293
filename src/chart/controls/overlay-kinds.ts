import { bearishOrderBlock, bullishOrderBlock } from '../../market-time/structure/order-blocks';

/**
 * What the chart can draw for a unit, in the order of the menus. These names are shown and stored: a stored choice is
 * lost when its name changes.
 */
export const overlayKinds = [
  'SMA',
  'EMA',
  'Médiane',
  'Open',
  'High / Low',
  'Fibo',
  'Mode',
  'POC',
  'VWAP',
  'FVG',
  'IFVG',
  bullishOrderBlock,
  bearishOrderBlock,
  'BOS',
  'CHoCH',
  'BSL',
  'SSL',
  'Liquidity Sweeps',
  'Lignes de tendance',
  'Régression',
  'Canal H/L',
  'Support / Résistance',
  'RSI',
  'ADX',
  'Stochastique',
  'Vagues d’Elliott',
  'TTM Squeeze',
  'Figures chartistes',
  'Chandeliers japonais',
] as const;

/** The name of one thing that the chart can draw for a unit. */
export type OverlayKind = (typeof overlayKinds)[number];
