import type { FileScope } from '../../../security/gate/file-scope.ts';
import { mcpServerName } from '../command-line.ts';

const readTools = ['Read', 'Glob', 'Grep'];
/** Asked for even where all may be read: see `isRawToRead`. */
const storedFiles = 'Read(//**/blobs/**)';
const gitFolders = ['Edit(//**/.git)', 'Edit(//**/.git/**)'];
const editTools = ['Edit', 'Write', 'NotebookEdit'];

/** What Claude Code may do without asking the gate. Of its lists, `deny` goes before `ask`, and `ask` before `allow`. */
export function claudePermissionSettings(scope: FileScope, platform = process.platform): string {
  const { read, write, commands, web, sites, closed, guarded } = scope;
  const rules = (tool: string, folders: 'all' | string[]) =>
    folders === 'all' ? [tool] : folders.flatMap((folder) => folderRule(tool, folder, platform) ?? []);
  const chosenSites = web === 'chosen' ? sites.filter((site) => /^[a-z0-9.:-]+$/.test(site)) : [];
  const allow = [
    `mcp__${mcpServerName}`,
    ...rules('Read', read),
    ...rules('Edit', write),
    ...(web === 'ask' ? [] : ['WebSearch']),
    ...(web === 'yes' ? ['WebFetch'] : chosenSites.map((site) => `WebFetch(domain:${site})`)),
  ];
  const canFence = [...closed, ...guarded].every((folder) => folderRule('Edit', folder, platform));
  const ask = [
    // Claude Code runs what it takes for harmless unasked, and some commands are refused in either mode.
    ...['Bash', 'PowerShell'],
    // A whole text may hold masks in the place of values: see `maskedStepRefusal`.
    ...(canFence ? ['Write'] : []),
    // It reads in its working folder unasked, and fetches from a list of its own.
    ...(read === 'all' ? [storedFiles] : readTools),
    ...(web === 'yes' ? [] : ['WebFetch']),
    // A guarded place may be a file.
    ...(canFence ? rules('Edit', guarded).flatMap((rule) => [rule, rule.replace('/**)', ')')]) : editTools),
    ...(commands === 'yes' ? [] : gitFolders),
  ];
  return JSON.stringify({ disableAllHooks: true, permissions: { allow, deny: rules('Edit', closed), ask } });
}

/** An absolute path takes two slashes. Nothing for a folder whose name would be read as a pattern. */
function folderRule(tool: string, folder: string, platform: NodeJS.Platform): string | undefined {
  const slashed = folder.replaceAll('\\', '/').replace(/^([a-z]):/i, (_, drive: string) => `/${drive.toLowerCase()}`);
  const path = (platform === 'win32' ? slashed : folder).replace(/\/$/, '');
  return /[*?[\]{}()\\]|^\/\//.test(path) ? undefined : `${tool}(/${path}/**)`;
}
