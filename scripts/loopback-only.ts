// The services have their real addresses: a test that forgets its stand-in must fail, not call them.
const webFetch = globalThis.fetch;
globalThis.fetch = (input, options) => {
  const { hostname } = new URL(input instanceof Request ? input.url : input);
  if (['127.0.0.1', 'localhost', ''].includes(hostname)) return webFetch(input, options);
  return Promise.reject(new TypeError(`A test asked ${hostname}.`));
};

export {};
