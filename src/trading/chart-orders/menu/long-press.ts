const holdTime = 600;
/** The last part of it begins when the page has time again: a busy one hears late of a finger that moves. */
const lastPart = 100;
/** A finger that strays by more pixels is scrolling. */
const slack = 10;

/** Tells of a finger that rests on an element: not every web view makes a context menu of it. */
export function onLongPress(element: HTMLElement, run: (press: PointerEvent) => void): void {
  let press: PointerEvent | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const cancel = () => clearTimeout(timer);

  element.addEventListener('pointerdown', event => {
    cancel();
    press = event;
    if (event.pointerType !== 'touch' || !event.isPrimary) return;
    timer = setTimeout(() => (timer = setTimeout(run, lastPart, event)), holdTime - lastPart);
  });
  element.addEventListener('pointermove', ({ clientX, clientY }) => {
    if (press && Math.hypot(clientX - press.clientX, clientY - press.clientY) > slack) cancel();
  });
  for (const type of ['pointerup', 'pointercancel', 'contextmenu']) element.addEventListener(type, cancel);
}
