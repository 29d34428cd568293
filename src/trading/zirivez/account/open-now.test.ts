import { expect, test } from 'vitest';
import type { ZirivezPosition } from '../../types';
import { heardOpen, notePosition } from './open-now';
import type { Core } from './state';

test('an event that comes late doesn’t open a closed position again', () => {
  const core = {} as Core;
  const position = { id: 1, contractId: 'NQ', type: 1, size: 1, creationTimestamp: '2026-03-05T15:00Z' };
  for (const size of [1, 0, 1]) notePosition(core, { ...position, size } as ZirivezPosition);
  expect(heardOpen(core, 'NQ')).toBeUndefined();
});
