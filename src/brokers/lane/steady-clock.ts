/** The time in ms as windows of one browser share it. It goes on steadily when the computer's clock is set. */
export const steadyNow = (): number => performance.timeOrigin + performance.now();
