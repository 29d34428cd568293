/** A moment of this page's monotonic clock, as all windows of one browser count it. */
export const steady = (moment: number): number => performance.timeOrigin + moment;

/** The time in ms as windows of one browser share it. It goes on steadily when the computer's clock is set. */
export const steadyNow = (): number => steady(performance.now());
