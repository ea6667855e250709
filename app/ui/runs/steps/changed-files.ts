import { asObjects, asText, type JsonObject } from '../../../../common/json.ts';

interface ChangedLine {
  mark: '+' | '-';
  text: string;
}

export interface ChangedFile {
  path: string;
  lines: ChangedLine[];
}

/** Longer texts are not compared line by line: their table would hold millions of fields. */
const mostCompared = 500;

/**
 * The lines that a call takes out of files and puts into them, as far as it says so; nothing for any other call. Of a file
 * that is written whole, what stood there before is not known.
 */
export function changedFiles(args: JsonObject, output = ''): ChangedFile[] {
  const path = asText(args.file_path ?? args.filePath ?? args.path);
  const edits = [args, ...asObjects(args.edits)].flatMap(editsOf);
  if (path && edits.length > 0) return [{ path, lines: edits.flatMap(({ old, now }) => changedLines(old, now)) }];
  if (path && typeof args.content === 'string' && args.base64 !== true)
    return [{ path, lines: changedLines('', args.content) }];
  return Array.isArray(args.files) ? patchedFiles(args.files.map(asText), output) : [];
}

function editsOf(edit: JsonObject): { old: string; now: string }[] {
  const [old, now] = [edit.old_string ?? edit.oldString, edit.new_string ?? edit.newString];
  return typeof old === 'string' && typeof now === 'string' ? [{ old, now }] : [];
}

/** A patch comes as a line for each file, such as "update /a.ts", and what changed there; a new file comes as its text. */
function patchedFiles(paths: readonly string[], patch: string): ChangedFile[] {
  const files: ChangedFile[] = [];
  let whole: ChangedLine['mark'] | undefined;
  for (const line of linesOf(patch)) {
    const [, kind = '', path = ''] = /^(\w+) (.+)$/.exec(line) ?? [];
    const mark = line.startsWith('+') ? '+' : line.startsWith('-') ? '-' : undefined;
    if (paths.includes(path)) {
      files.push({ path, lines: [] });
      whole = kind === 'add' ? '+' : kind === 'delete' ? '-' : undefined;
    } else if (whole) files.at(-1)?.lines.push({ mark: whole, text: line });
    else if (mark && !/^(\+\+\+|---) /.test(line)) files.at(-1)?.lines.push({ mark, text: line.slice(1) });
  }
  return files;
}

function changedLines(before: string, after: string): ChangedLine[] {
  const [old, now] = [linesOf(before), linesOf(after)];
  const isLong = old.length > mostCompared || now.length > mostCompared;
  const common = isLong ? undefined : commonLines(old, now);
  const lines: ChangedLine[] = [];
  for (let at = 0, to = 0; at < old.length || to < now.length; ) {
    const [out, put] = [old[at], now[to]];
    if (common && out !== undefined && out === put) {
      at++;
      to++;
    } else if (
      out !== undefined &&
      (!common || put === undefined || left(common, at + 1, to) >= left(common, at, to + 1))
    ) {
      lines.push({ mark: '-', text: out });
      at++;
    } else {
      lines.push({ mark: '+', text: put ?? '' });
      to++;
    }
  }
  return lines;
}

/** For each pair of places, how many lines the rests behind them share in order. */
function commonLines(old: readonly string[], now: readonly string[]): number[][] {
  const shared = Array.from({ length: old.length + 1 }, () => Array<number>(now.length + 1).fill(0));
  for (let at = old.length - 1; at >= 0; at--) {
    for (let to = now.length - 1; to >= 0; to--) {
      const row = shared[at];
      if (!row) continue;
      row[to] =
        old[at] === now[to]
          ? left(shared, at + 1, to + 1) + 1
          : Math.max(left(shared, at + 1, to), left(shared, at, to + 1));
    }
  }
  return shared;
}

function left(shared: readonly number[][], at: number, to: number): number {
  return shared[at]?.[to] ?? 0;
}

/** The end of the last line begins no other. */
function linesOf(text: string): string[] {
  const lines = text.split(/\r?\n/);
  return lines.at(-1) === '' ? lines.slice(0, -1) : lines;
}
