import { withoutEnd } from '../../../common/text/without-end.ts';
import { sha256Hex } from '../../../machine/encodings.ts';

/** Providers take 64 characters, and a coding program puts its own prefix before them. */
const maxLength = 44;
const maxGivenChars = 256;

/**
 * The agents' name for each of an app's tools. Of two that would get the same, the one that already looks like it keeps
 * it; the other gets a mark of its own, or no name when that is taken too.
 */
export function appToolNames(appId: string, given: readonly string[]): Map<string, string> {
  const prefix = `app.${appId}.`;
  const names = new Map<string, string>();
  const taken = new Set<string>();
  const take = (tool: string, name: string) => {
    if (taken.has(name)) return;
    taken.add(name);
    names.set(tool, name);
  };
  const tools = [...new Set(given)].filter((tool) => tool.trim() && tool.length <= maxGivenChars).sort(snakeFirst);
  for (const tool of tools) take(tool, wishedName(prefix, tool));
  for (const tool of tools) if (!names.has(tool)) take(tool, markedName(prefix, tool));
  return names;
}

function wishedName(prefix: string, tool: string): string {
  const name = prefix + snakeName(tool);
  return name.length <= maxLength ? name : markedName(prefix, tool);
}

function markedName(prefix: string, tool: string): string {
  const mark = sha256Hex(tool).slice(0, 6);
  const room = Math.max(1, maxLength - prefix.length - mark.length - 1);
  const start = withoutEnd(snakeName(tool).slice(0, room), /[_-]/);
  return `${prefix}${start || 't'}_${mark}`;
}

function snakeFirst(a: string, b: string): number {
  const rank = (tool: string) => (snakeName(tool) === tool ? 0 : 1);
  return rank(a) - rank(b) || (a < b ? -1 : 1);
}

/** Without two underscores in a row, which stand for a dot where a provider takes none. */
function snakeName(tool: string): string {
  const name = tool
    .replace(/([a-z\d])([A-Z])/g, '$1_$2')
    .toLowerCase()
    .replace(/[^a-z\d_-]+/g, '_')
    .replace(/[_-]{2,}/g, (run) => (run.includes('_') ? '_' : '-'))
    .replace(/^[_-]|[_-]$/g, '');
  return name || 'tool';
}
