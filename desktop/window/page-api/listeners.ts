type Listener = (value: never) => void;

/** What the page's parts want to hear of. One that fails keeps nothing from the others. */
export function listeners() {
  const all = new Map<string, Set<Listener>>();
  return {
    on<Value>(channel: string, listener: (value: Value) => void): () => void {
      if (typeof listener !== 'function') return () => {};
      const ofChannel = all.get(channel) ?? new Set();
      all.set(channel, ofChannel.add(listener as Listener));
      return () => void ofChannel.delete(listener as Listener);
    },
    tell(channel: string, value: unknown): void {
      for (const listener of [...(all.get(channel) ?? [])]) {
        try {
          listener(value as never);
        } catch (error) {
          console.error(`[ostrel] ${channel} listener failed`, error);
        }
      }
    },
  };
}
