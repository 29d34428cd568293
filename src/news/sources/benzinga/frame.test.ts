/*
 * Feeds two shapes of the same news message to the frame reader and expects one and the same
 * article from both.
 */
import { expect, test } from 'vitest';
import { benzingaNewsFrame } from './frame';

const now = Date.parse('2026-03-06T15:00:00Z');
const title = 'Apple opens a store';

// The shapes differ in the case of the action, the name and format of the date, and how symbols
// and channels are listed.
test.each([
  {
    api_version: 'websocket/v1',
    kind: 'News/v1',
    data: {
      action: 'Created',
      id: 111669964,
      content: {
        title,
        created_at: '2026-03-06T14:59:01.000Z',
        securities: [{ symbol: 'AAPL' }],
        channels: ['Economics'],
      },
    },
  },
  {
    kind: 'news',
    data: {
      action: 'created',
      id: 111669964,
      content: {
        title,
        created: 'Fri, 06 Mar 2026 14:59:01 GMT',
        stocks: [{ name: 'aapl' }],
        channels: [{ name: 'Economics' }],
      },
    },
  },
])('both forms of the stream give the same article: $kind', frame => {
  // 14:59:01 is 59 seconds before now, hence 59,000 ms. The numeric id must come out as a string,
  // and aapl in capitals.
  expect(benzingaNewsFrame(frame, now)).toMatchObject({
    action: 'created',
    id: '111669964',
    article: {
      headline: title,
      time: now - 59_000,
      symbols: ['AAPL'],
      publicCategory: 'macro',
      timePrecision: 'second',
    },
  });
});
