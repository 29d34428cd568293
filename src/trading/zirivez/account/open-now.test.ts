import { afterEach, expect, test, vi } from 'vitest';
import { steadyNow } from '../../../shell/steady-clock';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { asTold, awaitsWord, heardOpen, hearOfOrder, notePosition } from './open-now';
import type { Core } from './state';

afterEach(() => void vi.useRealTimers());

test('an event that comes late doesn’t open a closed position again', () => {
  const core = {} as Core;
  const position = { id: 1, contractId: 'NQ', type: 1, size: 1, creationTimestamp: '2026-03-05T15:00Z' };
  for (const size of [1, 0, 1]) notePosition(core, { ...position, size } as ZirivezPosition);
  expect(heardOpen(core, 'NQ')).toBeUndefined();
});

test.each<[string, Partial<ZirivezOrder>, Partial<ZirivezOrder>[]]>([
  ['moved since', { updateTimestamp: '2026-03-05T15:02Z', stopPrice: 30 }, [{ stopPrice: 30 }]],
  ['moved before', { updateTimestamp: '2026-03-05T15:00Z', stopPrice: 10 }, [{ stopPrice: 20 }]],
  ['cancelled', { status: 3 }, []],
  ['cancelled after a fill that the list lacks', { status: 3, fillVolume: 1 }, [{ stopPrice: 20 }]],
  ['filled', { status: 2, fillVolume: 2 }, [{ stopPrice: 20 }]],
])('a listed order that was %s', (_, told, shown) => {
  const core = { toldOrders: new Map(), ended: new Map() } as unknown as Core;
  const updateTimestamp = '2026-03-05T15:01Z';
  const listed = { id: 1, status: 1, size: 2, stopPrice: 20, updateTimestamp } as ZirivezOrder;
  hearOfOrder(core, { ...listed, ...told });
  expect(asTold(core, [listed])).toMatchObject(shown);
});

test('the hub has told of another window’s reversal once it has told of the new position', () => {
  vi.useFakeTimers();
  const own: object[] = [];
  const services = { ownOrders: { before: () => own } };
  const core = { services, toldOrders: new Map(), sent: [] } as unknown as Core;
  const [long, short] = [1, 2].map(id => ({
    id,
    contractId: 'NQ',
    type: id,
    creationTimestamp: `2026-03-0${id}`,
  }));
  function awaitsAfter(position: object, size: number): boolean {
    vi.advanceTimersByTime(100);
    notePosition(core, { ...position, size } as ZirivezPosition);
    return awaitsWord(core, 'NQ');
  }
  awaitsAfter(long, 2);
  vi.advanceTimersByTime(100);
  own.push({ id: 7, type: 2, side: 1, size: 4, held: 2, at: steadyNow() });
  expect([awaitsAfter(long, 0), awaitsAfter(short, 2), awaitsAfter(short, 0)]).toEqual([true, false, false]);
});
