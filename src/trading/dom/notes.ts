import type { MarketState } from '../../feeds/types';
import { number, timeFormat } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { domReferenceTick } from './prices';
import { emptyLine, sessionLine, statusLine } from './status';
import type { DomRow } from './types';
import type { LadderVolume } from './volume';

/** What the texts around the rows tell of one redraw. */
export interface NotesScene {
  market: MarketState | undefined;
  now: number;
  volume: LadderVolume;
  automaticSession: boolean;
  byVolume: boolean;
  hasRows: boolean;
  unavailable?: string;
}

/** The headings, status lines and freeze marks around the ladder's rows. */
export function createNotes() {
  const [session, status, empty, levels, priceColumn, volumeColumn, freezeStatus] = [
    'dom-volume-session-status',
    'dom-status',
    'dom-empty-status',
    'dom-level-details',
    'dom-price-column',
    'dom-volume-column',
    'dom-freeze-status',
  ].map(id => $(id)!);
  const [freeze, filters, native, estimates] = [
    'dom-freeze',
    'dom-filter-controls',
    'dom-native-volume',
    'dom-estimate-volume',
  ].map(id => $(id)!);

  return {
    draw({ market, now, volume, automaticSession, byVolume, hasRows, unavailable }: NotesScene): void {
      native.toggleAttribute('disabled', volume.nativeImpossible);
      estimates.toggleAttribute('disabled', volume.nativeWanted);
      freeze.toggleAttribute('disabled', !hasRows);
      paintText(volumeColumn, volume.nativeWanted ? 'Vol. VevozudU' : 'Vol. séance');
      paintAttribute(byVolume ? volumeColumn : priceColumn, 'aria-sort', 'descending');
      (byVolume ? priceColumn : volumeColumn).removeAttribute('aria-sort');
      paintText(session, sessionLine(market, volume, now, automaticSession));
      paintText(status, statusLine(market, volume) + (unavailable ? ` · ${unavailable}` : ''));
      paintHidden(empty, hasRows);
      if (!hasRows)
        paintText(empty, emptyLine(market, volume, byVolume, domReferenceTick(market) !== undefined));
    },
    /** Names the levels of the chosen row. */
    drawLevels(row: DomRow | undefined): void {
      paintHidden(levels, !row?.labels.length);
      if (row) paintText(levels, `${number(row.price)} · ${row.labels.join(' / ')}`);
    },
    drawFreeze(frozenAt: number | undefined): void {
      const isFrozen = frozenAt !== undefined;
      freeze.toggleAttribute('data-frozen', isFrozen);
      freeze.closest('#dom-content')!.classList.toggle('dom-frozen', isFrozen);
      filters.toggleAttribute('disabled', isFrozen);
      paintText(freeze, isFrozen ? 'Reprendre le carnet' : 'Figer le carnet');
      paintHidden(freezeStatus, !isFrozen);
      paintText(
        freezeStatus,
        isFrozen ? `Figé à ${timeFormat(frozenAt)} NY · Les ordres utilisent les prix affichés` : '',
      );
    },
  };
}
