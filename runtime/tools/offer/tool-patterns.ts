/** "*" stands for any run of characters, a leading "!" excludes, and the last pattern that matches decides. */
export function matchesToolPatterns(name: string, patterns: readonly string[]): boolean {
  if (patterns.length === 0) return true;
  const last = patterns.findLast((pattern) => matchesStars(name, pattern.replace(/^!/, '')));
  return last !== undefined && !last.startsWith('!');
}

/** Whether a pattern other than the bare "*" asks for the tool. */
export function namesTool(patterns: readonly string[], name: string): boolean {
  return patterns.some((pattern) => pattern !== '*' && matchesToolPatterns(name, [pattern]));
}

export function matchesStars(name: string, pattern: string): boolean {
  const [first = '', ...rest] = pattern.split('*');
  const last = rest.pop();
  if (last === undefined) return name === first;
  if (!name.startsWith(first)) return false;
  let from = first.length;
  for (const piece of rest) {
    const at = name.indexOf(piece, from);
    if (at < 0) return false;
    from = at + piece.length;
  }
  return name.slice(from).endsWith(last);
}
