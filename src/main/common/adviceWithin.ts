/** Empty when it fails or comes late: a prompt never waits long for advice. */
export const adviceWithin = (ms: number, ask: (late: AbortSignal) => Promise<string>, stop?: AbortSignal) => {
  const signal = AbortSignal.any([AbortSignal.timeout(ms), ...(stop ? [stop] : [])]);
  return new Promise<string>((resolve) => {
    if (signal.aborted) return resolve('');
    signal.addEventListener('abort', () => resolve(''));
    ask(signal).then(resolve, () => resolve(''));
  });
};
