import { type HostWindow, host } from '../host';

/** Opens the panel page once more, in a window of its own. Fails when the host refuses it. */
async function openPanelWindow(parameters: string, shape: Omit<HostWindow, 'url' | 'type'>): Promise<void> {
  const address = new URL(location.pathname, location.href);
  address.search = parameters;
  const opened = await host().windows?.create({ url: address.href, type: 'popup', ...shape });
  if (!opened) throw new Error('Fenêtre refusée.');
}

/** Opens one table of this window in a window of its own. `source` is this window's sync id. */
export function openTableWindow(
  table: string,
  source: string,
  choices: Record<string, string> = {},
): Promise<void> {
  const parameters = new URLSearchParams({ tableau: table, source, ...choices });
  return openPanelWindow(parameters.toString(), { width: 1200, height: 800 });
}

/** Opens the whole panel in a window that fills the screen. */
export function openFullWindow(): Promise<void> {
  return openPanelWindow('plein-ecran', { state: 'fullscreen' });
}
