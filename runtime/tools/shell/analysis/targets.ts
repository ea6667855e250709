import { pathsOf } from '../../../../machine/files/platform.ts';
import type { Argument, CommandState } from './command-state.ts';

/** Each place is compared with all protected ones, and looked for on the disk. */
const effortOfPlace = 2000;

/** Nothing when the text is unknown, or relative to a folder that is. */
export function wordPath({ facts, cwd, spend }: CommandState, written: string | undefined): string | undefined {
  if (!written) return undefined;
  const paths = pathsOf(facts.platform);
  spend(written.length + (cwd?.length ?? 0));
  const text = written
    .replace(/^(Microsoft\.PowerShell\.Core\\)?FileSystem::/i, '')
    .replace(/^\\\\\?\\(?=[a-z]:)/i, '')
    .replace(/^~(?=$|[\\/])/, () => facts.home);
  if (cwd === undefined) return paths.isAbsolute(text) ? paths.resolve(text) : undefined;
  return paths.resolve(cwd, text);
}

/** The folder before the first wildcard. */
function globBase(text: string, platform: NodeJS.Platform): string {
  const { sep } = pathsOf(platform);
  const segments = text.split(platform === 'win32' ? /[\\/]/ : '/');
  const first = segments.findIndex((segment) => /[*?[]/.test(segment));
  const base = (first < 0 ? segments : segments.slice(0, first)).join(sep);
  if (/^[a-z]:$/i.test(base) && platform === 'win32') return base + sep;
  return base || (/^[\\/]/.test(text) ? sep : '.');
}

export function noteDeletes(
  state: CommandState,
  command: string,
  targets: readonly Argument[],
  contents = false,
): void {
  for (const [index, argument] of targets.entries()) {
    const target = pathOf(state, argument);
    if (!target) continue;
    state.spend(effortOfPlace);
    const split = splitWarning(state, targets.slice(index, index + 9));
    state.found.deletes.push({
      target,
      contents: contents || argument.glob,
      command,
      several: targets.length > 1,
      split,
    });
  }
}

export function noteSearchRoots(state: CommandState, roots: readonly Argument[], hidden: boolean): void {
  for (const root of roots) {
    state.spend(effortOfPlace);
    const dir = root.glob && state.facts.platform !== 'win32' ? undefined : pathOf(state, root);
    if (dir) state.found.searches.push({ dir, hidden });
  }
}

function pathOf(state: CommandState, { text, glob }: Argument): string | undefined {
  return wordPath(state, text && glob ? globBase(text, state.facts.platform) : text);
}

/** `rm -r My Documents` deletes "My" and "Documents". */
function splitWarning(state: CommandState, [first, ...rest]: readonly Argument[]): string | undefined {
  let joined = first?.quoted ? undefined : first?.text;
  for (const { text, quoted } of rest) {
    if (!joined || !text || quoted) return undefined;
    joined += ` ${text}`;
    const path = wordPath(state, joined);
    if (path && state.facts.exists?.(path))
      return `${path} has spaces but no quotes, so the shell would delete each piece as a path of its own`;
  }
  return undefined;
}
