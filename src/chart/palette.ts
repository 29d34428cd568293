/** Colours of what every chart of the page draws. They follow `pages/variables.css`: a canvas can't read it cheaply. */
export const palette = {
  up: '#79e4ba',
  down: '#ff9eab',
  flat: '#c6d2e0',
  text: '#b4c2d4',
  /** Text on the other colours. */
  ink: '#0b1017',
  /** The price cursor, the last price and the clock. */
  cursor: '#83cfff',
  grid: '#1b2735',
  edge: '#34475e',
  /** The ground of a price label. */
  label: '#18222f',
} as const;

/** Font of the prices and times along a chart. */
export const axisFont = '10px system-ui';
/** Font of the labels on swing highs and lows. */
export const pivotFont = 'bold 10px system-ui';
/** Font of the other texts. */
export const textFont = '11px system-ui';
