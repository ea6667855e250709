import { asText, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { quoteShellWord, splitShellWords } from './shell-words.ts';

/** What a call of an engine's own tool did, whichever engine made it. */
export type NativeAction =
  | { kind: 'shell'; shell: 'bash' | 'powershell' | 'direct'; command: string; line: string }
  | { kind: 'read'; path: string; fromLine?: number; lines?: number }
  | { kind: 'search'; query: string; path?: string; content: boolean }
  | { kind: 'edit'; path: string; body?: string };

interface NativeCallReader {
  engine: 'claude' | 'codex';
  read(args: JsonObject): NativeAction | undefined;
}

export const nativeCallReaders = new Map<string, NativeCallReader>([
  ['Bash', { engine: 'claude', read: (args) => readClaudeShellCall('bash', args) }],
  ['PowerShell', { engine: 'claude', read: (args) => readClaudeShellCall('powershell', args) }],
  ['Read', { engine: 'claude', read: readFileRead }],
  ['Grep', { engine: 'claude', read: readGrep }],
  ['Glob', { engine: 'claude', read: ({ pattern, path }) => readGlobSearch(pattern, path) }],
  ['Edit', { engine: 'claude', read: (args) => edit(args.file_path, editDiffText(args)) }],
  ['MultiEdit', { engine: 'claude', read: (args) => edit(args.file_path, editDiffText(args)) }],
  ['Write', { engine: 'claude', read: (args) => edit(args.file_path, filled(args.content)) }],
  ['shell', { engine: 'codex', read: ({ command }) => readCodexShellCall(command) }],
  ['apply_patch', { engine: 'codex', read: ({ files }) => edit(textsIn(files).join(', ')) }],
]);

function readCodexShellCall(given: unknown): NativeAction | undefined {
  const line = Array.isArray(given) ? textsIn(given).map(quoteShellWord).join(' ') : filled(given);
  if (!line) return undefined;
  const [first = '', ...words] = splitShellWords(line) ?? [];
  const program = first.toLowerCase().replace(/^.*[\\/]|\.(exe|cmd|bat|com)$/g, '');
  const after = (flag: RegExp) => {
    const at = words.findIndex((word) => flag.test(word));
    return at < 0 ? [] : words.slice(at + 1);
  };
  const script = /^(powershell|pwsh)$/.test(program) && filled(after(/^-c(ommand)?$/i).join(' '));
  if (script) return { kind: 'shell', shell: 'powershell', command: script, line };
  const command = /^(ba|z|da)?sh$/.test(program) && filled(after(/^-(?=.*c)[a-z]+$/)[0]);
  return { kind: 'shell', shell: command ? 'bash' : 'direct', command: command || line, line };
}

function readGlobSearch(pattern: unknown, folder: unknown): NativeAction | undefined {
  const segments = asText(pattern).replaceAll('\\', '/').split('/');
  const query = filled(segments.pop());
  if (!query || query === '**' || /[[\]{}]/.test(query)) return undefined;
  const wild = segments.findIndex((segment) => /[*?[\]{}]/.test(segment));
  if (wild >= 0 && segments.splice(wild).some((segment) => segment !== '**')) return undefined;
  const fixed = segments.join('/');
  const isAbsolute = segments.length > 0 && /^([a-z]:)?\//i.test(`${fixed}/`);
  const given = filled(folder);
  const joined = given && fixed ? `${given.replace(/[\\/]+$/, '')}/${fixed}` : fixed || given;
  return { kind: 'search', query, path: isAbsolute ? fixed || '/' : joined, content: false };
}

function editDiffText(input: JsonObject): string | undefined {
  const marked = (mark: string, text: unknown) =>
    typeof text === 'string' ? text.split('\n').map((line) => mark + line) : [];
  const edits = (Array.isArray(input.edits) ? input.edits.filter(isPlainObject) : [input])
    .filter((one) => typeof one.new_string === 'string')
    .map((one) => {
      const everywhere = one.replace_all === true ? ['(every occurrence)'] : [];
      return [...marked('-', one.old_string), ...marked('+', one.new_string), ...everywhere].join('\n');
    });
  return edits.join('\n@@\n') || undefined;
}

function readClaudeShellCall(shell: 'bash' | 'powershell', args: JsonObject): NativeAction | undefined {
  const command = filled(args.command);
  if (!command || args.run_in_background === true) return undefined;
  const line = shell === 'bash' ? command : `powershell -Command ${quoteShellWord(command)}`;
  return { kind: 'shell', shell, command, line };
}

function readFileRead({ file_path, pages, offset, limit }: JsonObject): NativeAction | undefined {
  const path = filled(file_path);
  if (!path || pages !== undefined || /\.(png|jpe?g|gif|webp|bmp|pdf|ipynb)$/i.test(path)) return undefined;
  const count = (n: unknown) => (typeof n === 'number' && Number.isInteger(n) && n >= 1 ? n : undefined);
  return { kind: 'read', path, fromLine: count(offset), lines: count(limit) };
}

/** Only a search for plain words is one that our own tool can make. */
function readGrep({ pattern: given, path, glob, type, multiline }: JsonObject): NativeAction | undefined {
  const pattern = filled(given);
  const escaped = /\\([^a-z0-9])/gi;
  if (!pattern || glob || type || multiline === true) return undefined;
  if (/[\\^$*+?()[\]{}|]/.test(pattern.replace(escaped, ''))) return undefined;
  return { kind: 'search', query: pattern.replace(escaped, '$1'), path: filled(path), content: true };
}

function edit(path: unknown, body?: string): NativeAction {
  return { kind: 'edit', path: asText(path), body };
}

function filled(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value : undefined;
}

function textsIn(list: unknown): string[] {
  return Array.isArray(list) ? list.filter((entry) => typeof entry === 'string') : [];
}
