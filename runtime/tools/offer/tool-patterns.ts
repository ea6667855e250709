import { globMatcher } from '../../../common/text/glob-matcher.ts';

/** "*" stands for any run of characters, a leading "!" excludes, and the last pattern that matches decides. */
export function matchesToolPatterns(name: string, patterns: readonly string[]): boolean {
  if (patterns.length === 0) return true;
  const last = patterns.findLast((pattern) => globMatcher(pattern.replace(/^!/, ''))(name));
  return last !== undefined && !last.startsWith('!');
}

/** Whether a pattern other than the bare "*" asks for the tool. */
export function namesTool(patterns: readonly string[], name: string): boolean {
  return patterns.some((pattern) => pattern !== '*' && matchesToolPatterns(name, [pattern]));
}
