/** A new tone waits until the last one has been heard. */
const quietTime = 600;

/**
 * The short tone of the alerts, behind the switch that turns it on. Browsers allow sound only after a click, so the
 * output is made when the trader switches it on. Gives back what plays the tone.
 */
export function createTone(toggle: HTMLInputElement, status: HTMLElement): () => void {
  let output: AudioContext | undefined;
  let lastTone = -Infinity;

  function play(): void {
    if (!toggle.checked || output?.state !== 'running' || performance.now() - lastTone < quietTime) return;
    lastTone = performance.now();
    const tone = output.createOscillator();
    const volume = output.createGain();
    const start = output.currentTime;
    tone.frequency.value = 740;
    volume.gain.setValueAtTime(0.08, start);
    volume.gain.exponentialRampToValueAtTime(0.001, start + 0.22);
    tone.connect(volume).connect(output.destination);
    tone.start(start);
    tone.stop(start + 0.23);
  }

  toggle.addEventListener('change', async () => {
    status.textContent = '';
    if (!toggle.checked) return;
    try {
      output ??= new AudioContext();
      await output.resume();
      play();
    } catch {
      toggle.checked = false;
      status.textContent = 'Audio indisponible dans cette fenêtre.';
    }
  });

  return play;
}
