/** The result of a closing, or of several. What rounding leaves of a flat one is neither a win nor a loss. */
export const resultOf = ({ net }: { net: number }): number => (Math.abs(net) < 1e-9 ? 0 : net);
