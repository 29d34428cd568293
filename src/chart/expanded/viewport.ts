import { focusControl } from '../../shell/layout/reveal';
import { $ } from '../../shell/lookup';
import { moveAside } from '../../shell/windows/move-aside';

/** How an element fills the screen: as the platform's full-screen element, or within its window. */
export type ExpandedMode = 'screen' | 'window';

/** The chart area with all its controls, and the chart alone: each can fill the screen. */
export interface ChartViewport {
  /** Leaves the full screen of the chart alone; false when it has none. */
  leaveSurface(): boolean;
  /** Leaves the full screen of the chart area; false when it has none. */
  leaveViewport(): boolean;
}

/** What follows the layout. */
export interface ViewportCalls {
  /** The chart is alone in this element, or back among the rest of the page. */
  surfaceChanged(alone?: HTMLElement): void;
  /** Either mode has changed. */
  layoutChanged(): void;
}

/** The controls that go with the chart when it is alone, in their order there. Some windows lack some of them. */
const groupControls = [
  'chart-frame-field',
  'chart-bar-count-field',
  'chart-equity-extended-control',
  'chart-price-cursor',
  'open-dom',
  'chart-volume-menu',
];
const toolbarControls = [
  'chart-log-controls',
  'chart-mini-controls',
  'chart-position-controls',
  'market-chart-audio-navigation',
];

/** Connects the full-screen modes of the chart with their buttons and with the platform's full screen. */
export function createChartViewport({ surfaceChanged, layoutChanged }: ViewportCalls): ChartViewport {
  const viewport = $('chart-viewport')!;
  const pageButton = $('chart-fullscreen-page')!;
  const surface = $('chart-only-surface')!;
  const surfaceButton = $('chart-fullscreen')!;
  const toolbar = $('chart-only-toolbar')!;
  const group = $('chart-only-controls')!;
  const exit = $('chart-only-exit')!;
  let chartFullscreenPending = false;
  const bringBack: (() => void)[] = [];
  const leaveFront: (() => void)[] = [];

  function gatherControls(): void {
    const take = (ids: string[], place: (element: HTMLElement) => void) => {
      for (const id of ids) {
        // A control that stands in a window of its own stays there.
        const control = document.getElementById(id);
        if (control) bringBack.push(moveAside(control, place));
      }
    };
    take(groupControls, control => group.append(control));
    take(toolbarControls, control => exit.before(control));
    // On a phone the price has left the top bar.
    if (!$('top-bar')!.contains($('chart-market-summary')))
      take(['chart-market-summary'], summary => toolbar.prepend(summary));
    take(['replay-controls'], control => toolbar.append(control));
    take(['chart-bias-column'], column => toolbar.after(column));
    take(['chart-right-tools'], tools => surface.append(tools));
  }

  function setMode(element: HTMLElement, mode: ExpandedMode | undefined): void {
    if (mode) element.dataset.expanded = mode;
    else delete element.dataset.expanded;
    for (const back of leaveFront.splice(0)) back();
    const front = [surface, viewport].find(({ dataset }) => dataset.expanded);
    if (!front) return;
    // Price, feed, account and an order that waits must never be out of sight, and a full screen shows nothing else.
    leaveFront.push(
      moveAside($('top-bar')!, bar => front.prepend(bar)),
      moveAside($('page-floats')!, floats => front.append(floats)),
    );
  }

  /** Fills the screen with the chart area, or gives it back its place. */
  function setChartViewport(mode?: ExpandedMode): void {
    setMode(viewport, mode);
    pageButton.textContent = mode ? 'Quitter la page plein écran' : 'Page plein écran';
    if (!mode) focusControl(pageButton);
    layoutChanged();
  }

  /** Fills the screen with the chart alone, or gives it back its place. */
  function setChartSurface(mode?: ExpandedMode): void {
    $<HTMLDialogElement>('chart-volume-dialog')?.close();
    setMode(surface, mode);
    toolbar.hidden = !mode;
    if (mode && !bringBack.length) gatherControls();
    if (!mode) for (const back of bringBack.splice(0)) back();
    surfaceButton.setAttribute('aria-pressed', String(Boolean(mode)));
    focusControl(mode ? exit : surfaceButton);
    surfaceChanged(mode && surface);
    layoutChanged();
  }

  /** The platform's change event alone sets and clears "screen". */
  async function toggleChartFullscreen(
    target: HTMLElement,
    setTarget: (mode?: ExpandedMode) => void,
  ): Promise<void> {
    if (chartFullscreenPending) return;
    if (target.dataset.expanded === 'window') return setTarget();
    chartFullscreenPending = true;
    try {
      if (document.fullscreenElement === target) await document.exitFullscreen();
      else if (!document.fullscreenElement && document.fullscreenEnabled) await target.requestFullscreen();
      else setTarget('window');
    } catch {
      if (!target.dataset.expanded) setTarget('window');
    } finally {
      chartFullscreenPending = false;
    }
  }

  document.addEventListener('fullscreenchange', () => {
    const { fullscreenElement } = document;
    if (fullscreenElement === surface) setChartSurface('screen');
    else if (surface.dataset.expanded === 'screen') setChartSurface();
    if (fullscreenElement === viewport) setChartViewport('screen');
    else if (viewport.dataset.expanded === 'screen') {
      // It filled the window only because the chart area had the screen.
      if (surface.dataset.expanded === 'window') setChartSurface();
      setChartViewport();
    }
  });
  pageButton.addEventListener('click', () => void toggleChartFullscreen(viewport, setChartViewport));
  for (const button of [surfaceButton, exit])
    button.addEventListener('click', () => void toggleChartFullscreen(surface, setChartSurface));

  const leave = (element: HTMLElement, button: HTMLElement) => () => {
    if (!element.dataset.expanded) return false;
    button.click();
    return true;
  };
  return {
    leaveSurface: leave(surface, exit),
    leaveViewport: leave(viewport, pageButton),
  };
}
