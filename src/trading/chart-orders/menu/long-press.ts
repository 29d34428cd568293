const holdTime = 600;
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
    if (event.pointerType === 'touch' && event.isPrimary) timer = setTimeout(run, holdTime, event);
  });
  element.addEventListener('pointermove', ({ clientX, clientY }) => {
    if (press && Math.hypot(clientX - press.clientX, clientY - press.clientY) > slack) cancel();
  });
  for (const type of ['pointerup', 'pointercancel', 'contextmenu']) element.addEventListener(type, cancel);
}
