/** The room of a canvas in layout pixels. */
export interface CanvasSize {
  width: number;
  height: number;
  /** Height of the box that the canvas scrolls in, and how far it has scrolled. */
  boxHeight?: number;
  boxTop?: number;
  /** Pixels at the lower end of the box that the styles keep for what lies over it. */
  covered?: number;
}

/**
 * Knows the size of a canvas. Asking the page for it at every drawing would lay the page out each time, and mostly right
 * after the tables were written.
 */
export function watchCanvasSize(canvas: HTMLCanvasElement, onResize?: () => void) {
  let page: Document | undefined;
  let observer: ResizeObserver | undefined;
  let known: CanvasSize;

  /** Asks the page: for who has just changed the size. */
  function measure(): CanvasSize {
    const { clientWidth: width, clientHeight: height, parentElement: box } = canvas;
    const covered = box ? Number.parseFloat(getComputedStyle(box).getPropertyValue('--covered')) : 0;
    known = { width, height, boxHeight: box?.clientHeight, boxTop: box?.scrollTop, covered };
    return known;
  }

  return {
    measure,
    read(): CanvasSize {
      const { ownerDocument, parentElement: box } = canvas;
      const { ResizeObserver } = ownerDocument.defaultView ?? {};
      if (!ResizeObserver) return measure();
      if (page === ownerDocument) return known;
      // Each window tells only of what it lays out itself, and the canvas may move to another one.
      page = ownerDocument;
      observer?.disconnect();
      observer = new ResizeObserver(() => {
        measure();
        onResize?.();
      });
      observer.observe(canvas);
      if (box) {
        observer.observe(box);
        box.addEventListener('scroll', measure, { passive: true });
      }
      return measure();
    },
  };
}
