import { setupNasdaq100 } from './nasdaq100';

/** Fills the window of the Nasdaq-100 with its view. */
export function openNasdaqWindow(): void {
  setupNasdaq100(document.getElementById('nasdaq100-content')!);
}
