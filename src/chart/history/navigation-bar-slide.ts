/** A finger on the slider that may yet turn out to scroll the page. */
interface Finger {
  x: number;
  y: number;
  /** Where the slider was. */
  before: string;
  /** Where the finger has put it. */
  value?: number;
}

/** Tells where a slider is put: by a finger only once it moves along the slider or lifts, never when it scrolls the page. */
export function onSlide(slider: HTMLInputElement, run: (value: number) => void): void {
  let finger: Finger | undefined;

  slider.addEventListener('pointerdown', ({ pointerType, clientX: x, clientY: y }) => {
    finger = pointerType === 'touch' ? { x, y, before: slider.value } : undefined;
  });
  slider.addEventListener('input', () => {
    const value = Number(slider.value);
    if (finger) finger.value = value;
    else run(value);
  });
  /** The slider tells nothing more of a finger that hardly moves: what it has set by now counts. */
  const settle = () => {
    const value = finger?.value;
    finger = undefined;
    if (value !== undefined) run(value);
  };
  slider.addEventListener('pointermove', ({ clientX, clientY }) => {
    if (finger && Math.abs(clientX - finger.x) > Math.abs(clientY - finger.y)) settle();
  });
  slider.addEventListener('pointerup', settle);
  slider.addEventListener('pointercancel', () => {
    if (finger) slider.value = finger.before;
    finger = undefined;
  });
}
