/** Keeps what is being typed in the chart's order menu or the ladder in sight when the keyboard takes its part of the window. */
export function keepTypedPriceInSight(): void {
  addEventListener('resize', () =>
    // A window that is wider than high by then shows another part of the page first.
    requestAnimationFrame(() => {
      const { activeElement } = document;
      if (activeElement?.matches(':is(#replay-context-menu, #replay-dom-dock) input'))
        activeElement.scrollIntoView({ block: 'center' });
    }),
  );
}
