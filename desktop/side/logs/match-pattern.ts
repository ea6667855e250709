import { runInNewContext } from 'node:vm';
import { attempt } from '../../../common/attempt.ts';

const longestMs = 50;
const script = 'const test = new RegExp(pattern, "i"); texts.map((text) => test.test(text))';

/**
 * Whether each text holds the pattern, as a regular expression where it is one. Some expressions would take for ever, and
 * everything in this process with them: these count as plain text.
 */
export function matchPattern(texts: readonly string[], pattern = ''): boolean[] {
  if (!pattern) return texts.map(() => true);
  const matches = attempt(() => [...runInNewContext(script, { texts, pattern }, { timeout: longestMs })]);
  return matches ?? texts.map((text) => text.toLowerCase().includes(pattern.toLowerCase()));
}
