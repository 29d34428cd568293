import { $ } from '../lookup';

/** Keeps the price that is being typed in the chart's order menu in sight when the keyboard takes its part of the window. */
export function keepTypedPriceInSight(): void {
  addEventListener('resize', () =>
    // A window that is wider than high by then shows another part of the page first.
    requestAnimationFrame(() => {
      const { activeElement } = document;
      if ($('replay-context-menu')?.contains(activeElement))
        activeElement!.scrollIntoView({ block: 'nearest' });
    }),
  );
}
