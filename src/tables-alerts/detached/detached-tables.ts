import { overlayKinds } from '../../chart/controls/overlay-kinds';
import type { AlertEntry } from '../../feeds/alert-records';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { alertLogLimit } from '../alerts/alert-journal';
import type { AlertLog } from '../alerts/alert-log';
import type { AlertLogView } from '../alerts/alert-log-view';
import type { UnitRow } from '../tables/candle-table';
import type { DetachedView } from './table-channel';

/** Both windows build it: its state travels on its own. */
const ownControls = '.unit-overlay-menu';
const attributes = ['class', 'title', 'style', 'aria-label'];
const separator = '\u0000';

/** The alerts that a detached window shows. */
interface AlertContent {
  entries: AlertEntry[];
  total: number;
  pinned: AlertEntry[];
}

/** What a detached window gets of the tables. */
export interface TableContent {
  /** By the id of a table body, one text an element. */
  bodies: Record<string, string[]>;
  /** Overlays of the chart that are chosen for each unit. */
  overlays?: Record<string, string[]>;
  alerts?: AlertContent;
}

/**
 * Reads and writes what a table body shows. The rows of both windows are built alike and keep their elements, so the
 * texts and looks alone travel, in the order of the elements, and only what changed is written.
 */
export function createBodyMirror(body: Element) {
  const elements = [...body.querySelectorAll<HTMLElement>('*')].filter(node => !node.closest(ownControls));
  const isLeaf = elements.map(node => !node.childElementCount);
  const readElement = (node: HTMLElement, index: number) =>
    [
      isLeaf[index] ? node.textContent : '',
      node.hidden ? 'hidden' : '',
      ...attributes.map(name => node.getAttribute(name) ?? ''),
    ].join(separator);

  function writeElement(node: HTMLElement, index: number, shown: string): void {
    const [text, hidden, ...values] = shown.split(separator);
    if (isLeaf[index]) paintText(node, text);
    node.toggleAttribute('hidden', Boolean(hidden));
    for (const [at, name] of attributes.entries()) {
      if ((node.getAttribute(name) ?? '') === values[at]) continue;
      // A page may forbid styles in attributes, never those set by its own code.
      if (name === 'style') node.style.cssText = values[at];
      else node.setAttribute(name, values[at]);
    }
  }

  let drawn: readonly string[] = [];
  return {
    read: (): string[] => elements.map(readElement),
    write(shown: readonly string[]): void {
      // A window of another version builds other rows: better an old table than a wrong one.
      if (shown.length !== elements.length) return;
      shown.forEach((text, index) => {
        if (text !== drawn[index]) writeElement(elements[index], index, text);
      });
      drawn = shown;
    },
  };
}

/** The alert log as both ends need it. */
export type SharedAlertLog = Pick<AlertLog, 'flushAlertLog' | 'shownAlerts'> &
  Pick<AlertLogView, 'drawAlertLog'>;

/** What the tables are read from and drawn with. */
export interface DetachedTableContext {
  rows: readonly Pick<UnitRow, 'frame' | 'overlays'>[];
  /** Draws also the rows that are out of sight in this window. */
  drawAll(): void;
  alerts(): SharedAlertLog | undefined;
  replaying(): boolean;
}

/** The tables and the alert log as views of a window of their own. */
export function createDetachedTables({ rows, drawAll, alerts, replaying }: DetachedTableContext) {
  function createView(
    ids: readonly string[],
    withAlerts: boolean,
    withOverlays = false,
  ): DetachedView<TableContent> {
    const mirrors = new Map<string, ReturnType<typeof createBodyMirror>>();
    const mirrorOf = (id: string) => {
      let mirror = mirrors.get(id);
      if (!mirror) mirrors.set(id, (mirror = createBodyMirror($(id)!)));
      return mirror;
    };
    let drawnAlerts = '';

    return {
      answer() {
        if (ids.length) drawAll();
        const log = withAlerts ? alerts() : undefined;
        if (!replaying()) log?.flushAlertLog();
        return {
          bodies: Object.fromEntries(ids.map(id => [id, mirrorOf(id).read()])),
          overlays: withOverlays ? chosenOverlays(rows) : undefined,
          alerts: log?.shownAlerts(),
        };
      },
      draw({ bodies, overlays, alerts: shown }) {
        for (const [id, texts] of Object.entries(bodies)) if (ids.includes(id)) mirrorOf(id).write(texts);
        if (overlays)
          for (const { frame, overlays: menu } of rows)
            for (const kind of overlayKinds) menu.show(kind, overlays[frame.key]?.includes(kind) ?? false);
        const signature = shown ? JSON.stringify(shown) : '';
        if (!shown || signature === drawnAlerts) return;
        drawnAlerts = signature;
        const { entries, total, pinned } = shown;
        alerts()?.drawAlertLog(entries, total, Math.max(alertLogLimit, entries.length), { pinned });
      },
    };
  }

  return {
    bougies: createView(['candles'], true, true),
    moyennes: createView(['smas', 'emas'], false),
    journal: createView([], true),
  };
}

function chosenOverlays(rows: DetachedTableContext['rows']): Record<string, string[]> {
  return Object.fromEntries(rows.map(({ frame, overlays }) => [frame.key, [...overlays.chosen]]));
}
