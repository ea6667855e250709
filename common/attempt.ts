/** What the work gives, or nothing when it throws. Nothing is logged; where a failure matters, use `guarded`. */
export function attempt<T>(work: () => T): T | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}
