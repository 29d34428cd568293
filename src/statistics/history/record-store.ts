import { type DBSchema, openDB } from 'idb';
import type { StatisticsRecord } from './record';

interface HistoryDatabase extends DBSchema {
  imports: { key: 'current'; value: StatisticsRecord };
}

/** Reads the kept history, or keeps another one in its place. Fails when the database does. */
export async function storedVolatility(record?: StatisticsRecord): Promise<StatisticsRecord | undefined> {
  const database = await openDB<HistoryDatabase>('velcarrow-volatility', 1, {
    upgrade: created => void created.createObjectStore('imports'),
  });
  try {
    if (!record) return await database.get('imports', 'current');
    await database.put('imports', record, 'current');
    return record;
  } finally {
    database.close();
  }
}
