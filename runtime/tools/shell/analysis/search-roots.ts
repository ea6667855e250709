import { type Argument, type CommandState, currentFolder, textsOf } from './command-state.ts';
import { noteSearchRoots } from './targets.ts';

interface SearchFlags {
  recursive: boolean;
  /** Without any, the program always reads hidden entries. */
  hidden: string[];
  pattern: string[];
  value: string[];
}

const flags = (recursive: boolean, ...lists: [hidden: string, pattern: string, value: string]): SearchFlags => {
  const [hidden = [], pattern = [], value = []] = lists.map((list) => list.split(' ').filter(Boolean));
  return { recursive, hidden, pattern, value };
};

const searchFlagTables = new Map(
  Object.entries({
    grep: flags(
      false,
      '',
      'e f regexp file',
      'e f m A B C d D regexp file max-count after-context before-context context devices directories binary-files label include exclude exclude-from exclude-dir group-separator',
    ),
    rg: flags(
      true,
      'u . hidden unrestricted',
      'e f regexp file files',
      'e f g t T m A B C j M r E d regexp file glob iglob type type-not type-add max-count max-depth max-filesize after-context before-context context replace threads encoding ignore-file sort sortr',
    ),
    ag: flags(
      true,
      'u hidden unrestricted',
      'g',
      'A B C G g m p ignore ignore-dir depth file-search-regex max-count path-to-ignore',
    ),
    ack: flags(true, '', 'g', 'A B C g m ignore-dir ignore-file type max-count'),
    fd: flags(
      true,
      'H u hidden unrestricted',
      '',
      'e E t d S j c o extension exclude type max-depth min-depth size threads owner ignore-file changed-within changed-before',
    ),
  }),
);

const searchToolAliases = new Map(
  Object.entries({ egrep: 'grep', fgrep: 'grep', zgrep: 'grep', fdfind: 'fd', 'ack-grep': 'ack' }),
);

/** Notes the folders that a search program would read recursively; any other program has none. */
export function noteSearch(state: CommandState, program: string, args: readonly Argument[]): void {
  if (program === 'findstr') {
    const files = args
      .filter(({ text }) => !text?.startsWith('/'))
      .slice(textsOf(args).some((text) => /^\/[cg]:/i.test(text)) ? 0 : 1);
    if (textsOf(args).some((text) => /^\/[a-z]*s[a-z]*$/i.test(text))) noteSearchRoots(state, orHere(files), true);
    return;
  }
  const table = searchFlagTables.get(searchToolAliases.get(program) ?? program);
  if (!table) return;
  const { options, operands } = readOptions(args, table.value);
  const has = (names: string[]) => options.some((option) => names.includes(option));
  if (!table.recursive && !has(['r', 'R', 'recursive', 'dereference-recursive'])) return;
  const hidden =
    table.hidden.length === 0 || has(table.hidden) || (program === 'ag' && state.facts.platform === 'win32');
  noteSearchRoots(state, orHere(operands.slice(has(table.pattern) ? 0 : 1)), hidden);
}

export function findRoots(args: readonly Argument[]): Argument[] {
  const rest = args.slice(
    Math.max(
      0,
      textsOf(args).findIndex((text) => !/^-([HLPEXxsd]|O\d+)$/.test(text)),
    ),
  );
  const end = textsOf(rest).findIndex((text) => /^[-(!]/.test(text));
  return orHere(end < 0 ? rest : rest.slice(0, end));
}

/** Options as POSIX programs read them: clustered letters, long names, and "--" to end them. */
export function readOptions(args: readonly Argument[], takingValues: readonly string[] = []) {
  const options: string[] = [];
  const operands: Argument[] = [];
  const rest = [...args];
  for (let argument = rest.shift(); argument; argument = rest.shift()) {
    const text = argument.text ?? '';
    if (text === '--') operands.push(...rest.splice(0));
    else if (text.startsWith('--')) {
      const [name = '', value] = text.slice(2).split('=');
      options.push(name);
      if (takingValues.includes(name) && !value) rest.shift();
    } else if (/^-./.test(text)) {
      const letters = [...text.slice(1)];
      const withValue = letters.findIndex((letter) => takingValues.includes(letter));
      options.push(...(withValue < 0 ? letters : letters.slice(0, withValue + 1)));
      if (withValue === letters.length - 1) rest.shift();
    } else operands.push(argument);
  }
  return { options, operands };
}

export function orHere(args: Argument[]): Argument[] {
  return args.length > 0 ? args : [currentFolder];
}
