import { $ } from '../../shell/lookup';

/** So long the card and its button must stand uncovered before a click counts. */
const steadyFor = 600;

/** Whether the browser can show a review that the page around it cannot cover or fake. */
export const canProtect = () =>
  document.fullscreenEnabled &&
  Boolean(navigator.locks) &&
  'isVisible' in IntersectionObserverEntry.prototype;

/** Whether the trader himself has just made this click. */
export const isOwnClick = (event: Event | undefined): event is Event =>
  event?.isTrusted === true && navigator.userActivation?.isActive === true;

/** The review pane in full screen. `lost` hears when it no longer has the screen or the trader's attention. */
export function createProtectedView(lost: () => void) {
  const pane = $('zirivez-embedded-review')!;
  const confirm = $<HTMLButtonElement>('zirivez-embedded-confirm')!;
  const targets = [$('zirivez-embedded-review-card')!, confirm];
  const workspace = pane.closest('main');
  const home = document.createComment('zirivez-fullscreen-review');
  const visible = new Set<Element>();
  let observer: IntersectionObserver | undefined;
  let steadyTimer: ReturnType<typeof setTimeout> | undefined;

  const holds = () =>
    document.fullscreenElement === pane &&
    workspace?.hidden === false &&
    !document.hidden &&
    document.hasFocus();

  function disarm(): void {
    clearTimeout(steadyTimer);
    confirm.disabled = true;
  }

  function report(entries: (IntersectionObserverEntry & { isVisible?: boolean })[]): void {
    for (const { target, isVisible, intersectionRatio } of entries)
      if (isVisible && intersectionRatio >= 1) visible.add(target);
      else visible.delete(target);
    disarm();
    if (visible.size < targets.length || !holds()) return;
    steadyTimer = setTimeout(() => {
      confirm.disabled = !holds();
    }, steadyFor);
  }

  /** The confirm button stays disabled from here on. */
  function stopWatching(): void {
    observer?.disconnect();
    visible.clear();
    disarm();
  }

  document.addEventListener('fullscreenchange', () => document.fullscreenElement !== pane && lost());
  document.addEventListener('visibilitychange', () => document.hidden && lost());
  addEventListener('blur', lost);

  return {
    holds,
    stopWatching,

    /** Asks for the full screen, above the modal dialog that the click may have come from. */
    show(summary: string, clicked: EventTarget | null): Promise<void> {
      const dialog = clicked instanceof Element && clicked.closest('dialog:modal');
      if (dialog && dialog.ownerDocument === document) {
        pane.replaceWith(home);
        dialog.append(pane);
      }
      $('zirivez-embedded-summary')!.textContent = summary;
      pane.hidden = false;
      return pane.requestFullscreen();
    },

    /** Enables the confirm button whenever the review has stood uncovered for long enough. */
    watch(): void {
      const options = { threshold: 1, trackVisibility: true, delay: 100 };
      observer = new IntersectionObserver(report, options);
      for (const target of targets) observer.observe(target);
      $('zirivez-embedded-cancel')!.focus();
    },

    hide(): void {
      stopWatching();
      pane.hidden = true;
      if (document.fullscreenElement === pane) document.exitFullscreen().catch(() => {});
      if (home.isConnected) home.replaceWith(pane);
    },
  };
}
