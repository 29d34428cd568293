import { archiveDays } from '../../recognition/archive/chart-days';
import type { ArchiveClient } from '../../recognition/archive/client';
import { createArchiveClient } from '../../recognition/archive/create-client';
import { setupNqArchive } from '../../recognition/archive/dialog/dialog';
import { androidLayer } from '../../shell/android';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** The trader's NQ minute archive. */
    nqArchive?: ArchiveClient;
  }
}

/** Connects the NQ minute archive: its worker, its dialog and the days that it lends to the chart. */
export function wireArchive(panel: Panel): void {
  const archive = createArchiveClient(
    () =>
      new Worker(new URL('./archive-thread.ts', import.meta.url), {
        type: 'module',
        name: androidLayer()?.workspaceProfile,
      }),
  );
  panel.nqArchive = archive;
  if (panel.mode.detached) return;
  setupNqArchive($, archive);
  panel.chart?.source(
    50,
    archiveDays(archive, () => panel.market),
  );
  // Borrowed days alone say nothing of the contract's price: no order is placed from them.
  panel.chart?.hook('price', moment => {
    const own = moment.market?.series.get('1d');
    const hasOwnDay = Boolean(own?.current ?? own?.closed.length);
    if (moment.source.rithmicDailyArchive?.bars?.length && !hasOwnDay) moment.readOnly = true;
  });
  // A phone reads years of minutes only when something asks for them.
  if (panel.mode.android) return;
  let known = '';
  archive.startHistoricalPot(() => {
    const { revision, pending } = archive.historicalNqArchive();
    if (known === `${revision}/${pending}`) return;
    known = `${revision}/${pending}`;
    panel.scheduleChartRender();
  });
}
