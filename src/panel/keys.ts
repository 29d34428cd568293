import { guard } from '../shell/guard';

/** What Escape closes, the innermost first. */
export const escapeOrder = {
  /** An open menu. */
  menu: 10,
  /** An order that is being placed or moved on the chart. */
  draft: 20,
  /** The chart alone on the screen. */
  surface: 30,
  /** The chart area that fills the window. */
  viewport: 40,
} as const;

/** The keys that several features share: one press has one effect. */
export interface Keys {
  /** Asks `close` when Escape is pressed and nothing of a lower order took it; true when there was something to close. */
  escape(order: number, name: string, close: () => boolean): void;
}

/** Listens to the keys of this page. A modal dialog has them for itself. */
export function createKeys(page = document): Keys {
  const steps: { order: number; name: string; close: () => boolean }[] = [];
  page.addEventListener('keydown', event => {
    if (event.key !== 'Escape' || event.defaultPrevented || page.querySelector('dialog:modal')) return;
    if (steps.some(({ name, close }) => guard(`Escape ${name}`, close))) event.preventDefault();
  });
  return {
    escape(order, name, close) {
      steps.push({ order, name, close });
      steps.sort((first, second) => first.order - second.order);
    },
  };
}
