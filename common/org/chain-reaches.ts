const maxChainLength = 500;

/** Whether the walk from `start` up through `managerOf` meets `target`; the start itself counts. */
export function chainReaches(managerOf: (id: string) => string | undefined, start: string, target: string): boolean {
  const seen = new Set<string>();
  for (let id: string | undefined = start; id && !seen.has(id) && seen.size < maxChainLength; id = managerOf(id)) {
    if (id === target) return true;
    seen.add(id);
  }
  return false;
}
