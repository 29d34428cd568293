const gap = 4;

/**
 * Stacks rows beside their prices so that none covers another. Gives in their order where each stands, and the stroke from
 * its middle to its price.
 */
export function layoutOrderLineControls(
  rows: readonly { y: number; height: number }[],
  plot: { top: number; bottom: number },
) {
  const stack = rows.map(row => ({ ...row, top: 0 }));
  const downwards = stack.toSorted((first, second) => first.y - second.y);
  let next = plot.top;
  for (const row of downwards) {
    row.top = Math.max(next, row.y - row.height / 2);
    next = row.top + row.height + gap;
  }
  // What a low plot can't hold goes on below it: above the chart it would be out of reach.
  next = Math.max(plot.bottom, rows.reduce((end, { height }) => end + height + gap, plot.top) - gap);
  for (const row of downwards.toReversed()) {
    row.top = Math.min(row.top, next - row.height);
    next = row.top - gap;
  }
  return stack.map(({ y, top, height }) => {
    const offset = y - top - height / 2;
    return { top, leaderTop: height / 2 + Math.min(0, offset), leaderHeight: Math.abs(offset) };
  });
}
