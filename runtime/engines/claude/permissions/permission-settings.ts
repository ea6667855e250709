import type { FileScope } from '../../../security/gate/file-scope.ts';
import { mcpServerName } from '../command-line.ts';

const readTools = ['Read', 'Glob', 'Grep'];
/** Asked for even where all may be read: see `isRawToRead`. */
const storedFiles = 'Read(//**/blobs/**)';
/**
 * They go to the gate in either mode: it alone knows whose words a file holds and which links came by mail, what is refused to
 * everybody, and where a text holds masks in the place of values.
 */
const acting = ['Bash', 'PowerShell', 'Edit', 'Write', 'NotebookEdit', 'WebFetch'];

/** What Claude Code may do without asking the gate. Of its lists, `ask` goes before `allow`. */
export function claudePermissionSettings({ read, web }: Pick<FileScope, 'read' | 'web'>): string {
  const allow = [`mcp__${mcpServerName}`, ...(read === 'all' ? ['Read'] : []), ...(web === 'ask' ? [] : ['WebSearch'])];
  // In its working folder it reads unasked.
  const ask = [...acting, ...(read === 'all' ? [storedFiles] : readTools)];
  return JSON.stringify({ disableAllHooks: true, permissions: { allow, ask } });
}
