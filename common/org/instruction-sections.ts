// An agent's instructions are Markdown with three fixed headings: how it works, its role, what it has here.

export const instructionsMax = 60_000;

export const howIWorkHeading = '# How I work';
const haveHeading = '## What I have here';

function linesOf(text: string): string[] {
  return text.trim().split(/\r\n?|\n/);
}

function cutAt(lines: string[], isHeading: (line: string) => boolean): [before: string, from: string] {
  const found = lines.findIndex(isHeading);
  const at = found < 0 ? lines.length : found;
  return [lines.slice(0, at).join('\n').trim(), lines.slice(at).join('\n').trim()];
}

function isRoleHeading(line: string): boolean {
  return ['## My role', '## Your role'].includes(line.trim());
}

export function beginsWithRole(text: string): boolean {
  return isRoleHeading(linesOf(text)[0] ?? '');
}

export function beginsWithHowIWork(text: string): boolean {
  return linesOf(text)[0]?.trim() === howIWorkHeading;
}

/** With the heading that a standard needs to reach any agent, also when whoever wrote it began with a line of their own. */
export function withHowIWork(standard: string): string {
  const isSound = !standard.trim() || beginsWithHowIWork(standard) || beginsWithRole(standard);
  return isSound ? standard : `${howIWorkHeading}\n\n${standard}`;
}

/** "# How I work" counts only as the first line, and runs up to the role heading. */
export function splitHowIWork(text: string): { how: string; rest: string } {
  const lines = linesOf(text);
  const [how, rest] = beginsWithHowIWork(text) ? cutAt(lines, isRoleHeading) : ['', lines.join('\n')];
  return { how, rest };
}

export function splitWhatIHave(text: string): { head: string; tail: string } {
  const [head, tail] = cutAt(linesOf(text), (line) => line.trim() === haveHeading);
  return { head, tail };
}

export function hasWhatIHave(text: string): boolean {
  return splitWhatIHave(text).tail !== '';
}
