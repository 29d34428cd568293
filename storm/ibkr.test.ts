/*
 * Calls the shared `testRuns` for `ibkr`, with 80 beside it.
 */
import { testRuns } from './runs.fixture';

testRuns('ibkr', 80);
