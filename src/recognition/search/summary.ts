/*
 * Turns a list of analogs into counts, shares, mean paths and a check on how well the older ones
 * foretold the newer. Each analog brings its category with it, and the scenarios group by that,
 * while the shares of up, down and flat come straight from the last future closes. Futures are
 * averaged step by step, so those passed in together must have the same steps.
 */
import { wilsonInterval } from '../archive/outcomes';
import type { Direction } from '../archive/types';
import type {
  PathCandle,
  RecognitionCategory,
  RecognitionMatch,
  RecognitionScenario,
  RecognitionStatistics,
  RecognitionValidation,
} from './types';

type Outcome = Pick<RecognitionMatch, 'start' | 'future' | 'category'>;

/** The scenarios in the order in which they are shown. */
const recognitionCategories: readonly RecognitionCategory[] = [
  'continuation',
  'correction',
  'reversal',
  'neutral',
];

const fewestForShares = 30;
const fewestForPath = 5;
/** A smaller move, in ATR, is none. */
const flatMove = 0.25;
const reversalMove = -1;

/**
 * An empty list gives NaN, so callers must rule it out or have nothing to average.
 */
const mean = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;

/** Names a move in ATR after the reference direction. */
export function recognitionCategory(changeAtr: number, direction: number): RecognitionCategory {
  // A falling reference turns the sign: a rise of 0.5 against -1 becomes -0.5, a correction. A
  // direction of 0 makes every finite move neutral.
  const move = changeAtr * direction;
  if (move >= flatMove) return 'continuation';
  if (move <= reversalMove) return 'reversal';
  return move <= -flatMove ? 'correction' : 'neutral';
}

/** The mean of the futures, step by step. */
export function averagePath(matches: readonly { future: readonly PathCandle[] }[]): PathCandle[] {
  // The first analog sets the steps and their offsets; without analogs the path is empty.
  return (matches[0]?.future ?? []).map(({ offset, partial }, step) => {
    const meanOf = (field: 'o' | 'h' | 'l' | 'c') => mean(matches.map(({ future }) => future[step][field]));
    return { offset, partial, o: meanOf('o'), h: meanOf('h'), l: meanOf('l'), c: meanOf('c') };
  });
}

/** Scores the mean path of the older analogs on the newer ones. */
function holdOut(matches: readonly Outcome[]): RecognitionValidation {
  const n = matches.length;
  if (n < fewestForShares) return { training: 0, cases: 0 };
  // Sorting works in place, so a copy keeps the caller's order.
  const byAge = [...matches].sort((a, b) => a.start - b.start);
  // Two thirds train, but at least 20, and at least 10 are left to test: 30 analogs split into 20
  // and 10, 45 into 30 and 15.
  const training = Math.min(Math.max(20, Math.floor((2 * n) / 3)), n - 10);
  const later = byAge.slice(training);
  const squares = averagePath(byAge.slice(0, training)).map(({ c }, step) =>
    mean(later.map(({ future }) => (future[step].c - c) ** 2)),
  );
  // Each step weighs the same, however many minutes it covers.
  const mse = mean(squares);
  return {
    training,
    cases: later.length,
    splitDate: later[0].start,
    mse,
    rmse: Math.sqrt(mse),
  };
}

/** Counts what followed the analogs. Shares are withheld where they would rest on too few. */
export function summarizeRecognition(
  matches: readonly Outcome[],
  direction: Direction,
  anchor: number,
  atr: number,
): RecognitionStatistics {
  const n = matches.length;
  const enough = n >= fewestForShares;

  function scenario(key: RecognitionCategory): RecognitionScenario {
    const own = matches.filter(({ category }) => category === key);
    const count = own.length;
    const path = averagePath(own);
    return {
      key,
      count,
      ...(enough && direction ? { frequency: count / n, interval: wilsonInterval(count, n) } : {}),
      path: count >= fewestForPath ? path : [],
      change: count ? path[path.length - 1].c - anchor : undefined,
    };
  }

  // These moves keep their own sign and ignore the reference direction, unlike the categories.
  const moves = matches.map(({ future }) => (future[future.length - 1].c - anchor) / atr);
  const up = moves.filter(move => move >= flatMove).length;
  const down = moves.filter(move => move <= -flatMove).length;
  return {
    n,
    enough,
    direction,
    categories: recognitionCategories.map(scenario),
    path: averagePath(matches),
    ...(enough ? { up: up / n, down: down / n, flat: (n - up - down) / n } : {}),
    validation: holdOut(matches),
  };
}
