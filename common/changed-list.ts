/** What a list gains and loses. Whatever others have changed in it since stays. */
export interface ListChange {
  add?: readonly string[];
  drop?: readonly string[];
}

/** Nothing when neither says anything. */
export function changedList(present: readonly string[], more?: readonly string[], without: readonly string[] = []) {
  if (!more && without.length === 0) return undefined;
  return [...new Set([...present, ...(more ?? [])])].filter((entry) => !without.includes(entry));
}

/** What makes the one list of the other; nothing where their order differs, too. */
export function listChange(present: readonly string[], wanted: readonly string[]): ListChange | undefined {
  const add = wanted.filter((entry) => !present.includes(entry));
  const drop = present.filter((entry) => !wanted.includes(entry));
  const changed = changedList(present, add, drop) ?? present;
  return changed.join('\n') === wanted.join('\n') ? { add, drop } : undefined;
}
