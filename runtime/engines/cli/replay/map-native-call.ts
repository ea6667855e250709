import { dropUndefined } from '../../../../common/columns.ts';
import { asText, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';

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

interface Call {
  name: string;
  args: JsonObject;
}

/** The session that is being rebuilt. */
export interface ReplayTarget {
  engine: 'claude' | 'codex';
  accountId?: string;
  model: string;
  /** The runtime's tools that the session is offered. */
  toolNames: readonly string[];
  /** Whether the session takes Codex's scripts. */
  custom?: boolean;
}

export type MappedCall = (Call & { as: 'hub' | 'native' | 'custom' }) | { as: 'note'; detail?: string };

/** What stands in a rebuilt session for a call of an engine's own tool. A model copies the calls it sees, so none may name a tool it lacks. */
export function mapNativeCall({ name, args }: Call, origin: string | undefined, target: ReplayTarget): MappedCall {
  const reader = nativeCallReaders.get(name);
  const isHome = (origin ?? reader?.engine) === target.engine;
  if (isHome && target.engine === 'claude' && reader) return { as: 'native', name, args };
  if (isHome && target.custom && name === 'exec' && typeof args.source === 'string')
    return { as: 'custom', name, args };
  const action = reader?.read(args);
  const hub = action && hubEquivalent(action, target.toolNames);
  if (hub) return { as: 'hub', ...hub };
  return { as: 'note', detail: action?.kind === 'edit' && action.path ? `It changed ${action.path}.` : undefined };
}

/** The call of the runtime's own tool that does the same. */
function hubEquivalent(action: NativeAction, offered: readonly string[]): Call | undefined {
  if ((action.kind !== 'read' && action.kind !== 'search') || (action.path?.length ?? 0) > 1024) return undefined;
  if (action.kind === 'search' && action.query.length > 200) return undefined;
  const { kind, ...args } = action;
  const name = `files.${kind}`;
  return offered.includes(name) ? { name, args: dropUndefined(args) } : undefined;
}

/** What a call of an engine's own tool did, whichever engine made it. */
type NativeAction =
  | { kind: 'shell'; shell: 'bash' | 'powershell' | 'direct'; command: string; line: string }
  | { kind: 'read'; path: string; fromLine?: number; lines?: number }
  | { kind: 'search'; query: string; path?: string; content: boolean }
  | { kind: 'edit'; path: string; body?: string };

interface NativeCallReader {
  engine: 'claude' | 'codex';
  read(args: JsonObject): NativeAction | undefined;
}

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
  const joined = given && fixed ? `${withoutEnd(given, /[\\/]/)}/${fixed}` : fixed || given;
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

/** A word as a POSIX shell must read it. */
function quoteShellWord(word: string): string {
  return /^[\w@%+=:,./-]+$/.test(word) ? word : `'${word.replaceAll("'", "'\\''")}'`;
}

/** The words of a POSIX command line; nothing when a quote is left open. */
function splitShellWords(line: string): string[] | undefined {
  const words: string[] = [];
  let word: string | undefined;
  let quote = '';
  for (let at = 0; at < line.length; at++) {
    const char = line.charAt(at);
    const next = line.charAt(at + 1);
    if (char === quote) quote = '';
    else if (char === '\\' && next && (quote === '' || (quote === '"' && '$`"\\\n'.includes(next)))) {
      word = (word ?? '') + next;
      at++;
    } else if (quote) word += char;
    else if (char === '"' || char === "'") {
      quote = char;
      word ??= '';
    } else if (!/\s/.test(char)) word = (word ?? '') + char;
    else if (word !== undefined) {
      words.push(word);
      word = undefined;
    }
  }
  if (quote) return undefined;
  return word === undefined ? words : [...words, word];
}
