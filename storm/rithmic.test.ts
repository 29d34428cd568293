import { testRuns } from './runs.fixture';

testRuns('rithmic', 80);
