/**
 * Puts an element into another part of the page; the returned call brings it back to its exact place. What was
 * scrolled inside it stays so.
 */
export function moveAside(element: HTMLElement, place: (element: HTMLElement) => void): () => void {
  const home = document.createComment(element.id);
  const move = (put: () => void) => {
    const scrolled = [element, ...element.querySelectorAll('*')]
      .filter(node => node.scrollTop || node.scrollLeft)
      .map(node => ({ node, top: node.scrollTop, left: node.scrollLeft }));
    put();
    for (const { node, top, left } of scrolled) Object.assign(node, { scrollTop: top, scrollLeft: left });
  };
  element.before(home);
  move(() => place(element));
  return () => move(() => home.replaceWith(element));
}
