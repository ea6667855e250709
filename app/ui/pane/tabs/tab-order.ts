export function shownOrLast(ids: readonly string[], shown: string): string | undefined {
  return ids.includes(shown) ? shown : ids.at(-1);
}

/** The preferred tab while it stays; else the one that moves into the gap. */
export function tabAfterClose(ids: readonly string[], closing: string, preferred?: string): string | undefined {
  const left = ids.filter((id) => id !== closing);
  return left.find((id) => id === preferred) ?? left[ids.indexOf(closing)] ?? left.at(-1);
}

/** For "next-tab", "previous-tab" and "tab-1" to "tab-9"; the ninth is always the last. */
export function tabByCommand(command: string, ids: readonly string[], current = ''): string | undefined {
  const at = ids.indexOf(current);
  if (command === 'next-tab') return ids[(at + 1) % ids.length];
  if (command === 'previous-tab') return ids.at(Math.max(at, 0) - 1);
  return command === 'tab-9' ? ids.at(-1) : ids[Number(command.slice('tab-'.length)) - 1];
}
