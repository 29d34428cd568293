/** What a request that outlasted its limit fails with. */
export function networkTimeout(): DOMException {
  return new DOMException('Délai réseau dépassé.', 'TimeoutError');
}
