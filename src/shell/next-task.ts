/** Lets the page draw and answer before long work goes on. Hidden pages don't slow it down, as they do timers. */
export function nextTask(): Promise<void> {
  return new Promise(done => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      done();
    };
    port2.postMessage(undefined);
  });
}
