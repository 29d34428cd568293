import type { Row } from './row';

export const trading: readonly Row[] = [];
