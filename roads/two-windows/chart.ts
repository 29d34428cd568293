import type { Row } from './row';

export const chart: readonly Row[] = [];
