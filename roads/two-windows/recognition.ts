/*
 * Lists the changes of two windows to the recognition of patterns and to the model analysis. The
 * first two rows belong together: b switches recognition off, then a switches it on again, so each
 * direction is carried over once.
 */
import type { Row } from './row';

const setting = (name: string) => `#recognition-settings [name="${name}"]`;
const analysis = (name: string) => `#market-model-analysis-panel [name="${name}"]`;

/**
 * The model analysis stores the text of its fields, hence '80' for 80, while the recognition
 * length is stored as the number 30.
 */
export const recognition: readonly Row[] = [
  { record: 'chartRecognitionEnabled', a: [], b: { '#chart-open-recognition': false }, stored: false },
  { record: 'chartRecognitionEnabled', a: { '#chart-open-recognition': true }, b: [], stored: true },
  {
    record: 'chartRecognitionSettings',
    first: '#chart-recognition-title',
    a: { [setting('correction')]: false, [setting('length')]: 30 },
    b: { [setting('sameSession')]: false },
    stored: { correction: false, length: 30, sameSession: false, draw: true },
  },
  {
    record: 'marketModelAnalysisV1',
    first: '#market-model-analysis-button',
    a: { [analysis('confidence')]: 80 },
    b: { [analysis('rolling')]: 50 },
    stored: { confidence: '80', rolling: '50' },
  },
];
