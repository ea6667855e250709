/** The way to let it go again; nothing when another page holds it until the signal. */
export function holdLock(name: string, signal?: AbortSignal): Promise<(() => void) | undefined> {
  // Browsers have no locks on plain http.
  if (!globalThis.navigator?.locks) return Promise.resolve(() => {});
  return new Promise((resolve) => {
    const hold = () => new Promise<void>((letGo) => resolve(letGo));
    navigator.locks.request(name, { signal }, hold).catch(() => resolve(undefined));
  });
}
