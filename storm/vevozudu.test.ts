import { testRuns } from './runs.fixture';

testRuns('vevozudu', 80);
