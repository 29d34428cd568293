// Makes a page of the simulated sites a tab that the desk's extension host can list, message and run a script in.
{
  const id = Math.floor(Math.random() * 2 ** 30);
  const listeners = [];
  const runtime = { onMessage: { addListener: listener => listeners.push(listener) } };
  globalThis.chrome = { runtime };

  const channel = new BroadcastChannel('desk.tabs');
  channel.addEventListener('message', ({ data: { tab, call, extensionId, message, script, args } }) => {
    if (tab !== id) return;
    runtime.id = extensionId;
    let answer;
    // As in a browser, only the function's text arrives.
    if (script) answer = new Function(`return ${script}`)()(...args);
    else for (const listener of listeners) listener(message, { id: extensionId }, given => (answer = given));
    channel.postMessage({ call, answer });
  });
  navigator.locks.request(
    `desk.tab ${JSON.stringify({ id, url: location.href })}`,
    () => new Promise(() => {}),
  );
}
