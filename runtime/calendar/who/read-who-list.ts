const maxMembers = 12;

/** The names of a request, each once; or why they are none. */
export function readWhoList(value: unknown): string[] | string {
  const names: unknown[] = Array.isArray(value) ? value : [value];
  const isName = (name: unknown): name is string => typeof name === 'string' && name.trim() !== '';
  if (names.length === 0 || !names.every(isName)) {
    return `Give who as "human", a colleague's id (per_…), "owner", a room (room:…) or an outside person's e-mail address, or a list of them.`;
  }
  if (names.length > maxMembers) return `At most ${maxMembers} members at once.`;
  return [...new Set(names.map((name) => name.trim()))];
}
