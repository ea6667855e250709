import { stat } from 'node:fs/promises';
import { basename, join, relative } from 'node:path';
import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { brief, countOf, wholeChars } from '../../../common/text/cut-text.ts';
import { globMatcher } from '../../../common/text/glob-matcher.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { isMissingFile } from '../../../machine/files/read-text-file.ts';
import { realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import { readsUnasked } from '../../memory/finder/note-reader.ts';
import { keptFrom } from '../../security/gate/kept-from.ts';
import { defineTool } from '../define-tool.ts';
import { shownPart, skipField } from '../list-part.ts';
import { maskText } from '../pipeline/masking.ts';
import { verdictFor } from '../pipeline/pass-gate.ts';
import type { ToolContext } from '../tool-context.ts';
import { entriesUnder } from './entries-under.ts';
import { existingPath, pathField } from './existing-path.ts';
import { maxSearchedBytes } from './read-file-tool.ts';
import { readStart } from './read-start.ts';
import { decodeText } from './text-encoding.ts';
import { readEffect, shownPath } from './workspace-paths.ts';

const maxHits = 50;
const maxLinesOfFile = 10;
const maxSearchMs = 10 * secondMs;

export const searchFilesTool = defineTool({
  name: 'files.search',
  description:
    "Finds files by name, or lines in text files. Without a path it searches the workspace, and the person's home folder where that is open to me. Hidden folders and links are not entered.",
  direct: ['without-own-tools', 'without-shell'],
  fields: {
    query: is
      .text(200)
      .about(
        'Words of the name or its folders, or a pattern such as *.pdf; with content, the exact text. Case is ignored.',
      ),
    path: pathField.maybe().about('The folder or file to search.'),
    content: is.boolean.maybe().about('Search inside text files of up to 1 MB.'),
    ...skipField,
  },
  category: 'read',
  does: 'reads',
  shows: 'inside',
  remote: true,
  needs: { gate: 'read', files: ['path'], folders: 'deep', series: true, byOt: [] },
  describe: ({ query, path }, context) => readEffect(context, `Search "${brief(query, 80)}" in`, path),
  async run(args, context) {
    const { query, path, content, skip = 0 } = args;
    const wanted = query.trim().replaceAll('\r\n', '\n').toLowerCase();
    if (!wanted) throwBadRequest('query is empty.');
    const { home } = context.services.outside;
    const homeVerdict = path ? undefined : verdictFor(context, { capability: 'read', path: home });
    const withHome = homeVerdict === 'open';
    const roots = [(await existingPath(context, path)).path, ...(withHome ? [resolveRealPath(home)] : [])];
    const elsewhere =
      homeVerdict === 'ask'
        ? ` For another folder, such as ${join(home, 'Documents')}, I give its path: the app then asks the person.`
        : '';
    const searched = `Searched ${roots.join(' and ')}.${elsewhere}`;

    const hits: string[] = [];
    const leftOut = { folders: 0, files: 0, long: 0 };
    const until = performance.now() + maxSearchMs;
    const reader = { agentId: context.agent.id, runId: context.runId };
    const isOpen = (path: string) => readsUnasked(context.services, reader, path);
    const data = resolveRealPath(context.services.paths.data);
    const isKept = keptFrom(context.services, context.runId);
    for await (const entry of entriesUnder(roots, context, () => leftOut.folders++)) {
      if (entry.isFile && isKept?.(entry.path)) continue;
      // Hidden files keep keys and settings, and those of the app what agents were told, so a yes to their folder is none to what
      // they hold.
      if (content && (entry.isHidden || realPathWithin(data, entry.path)) && !isOpen(entry.path)) continue;
      if (content && entry.isFile) {
        const lines = await matchingLines(entry.path, wanted, context);
        if (typeof lines === 'string') leftOut[lines]++;
        else hits.push(...lines);
      } else if (!content && nameFits(relative(entry.root, entry.path), wanted))
        hits.push(shownPath(context, entry.path) + (entry.isFile ? '' : '/'));
      const { items, rest } = shownPart({ tool: 'files.search', args }, hits.slice(skip), maxHits);
      if (rest) return [...items, rest].join('\n');
      if (performance.now() > until)
        return [...items, '[The search took too long and stopped; a narrower query or path finds the rest.]'].join(
          '\n',
        );
    }
    const unread = leftOutText(leftOut);
    if (hits.length === 0) return [`Nothing found. ${searched}`, unread].filter(Boolean).join(' ');
    return [...hits.slice(skip), ...(unread ? [`[${unread}]`] : [])].join('\n');
  },
});

/** `long`: the files that are too long to search. */
function leftOutText({ folders, files, long }: Record<'folders' | 'files' | 'long', number>): string {
  const parts = [
    folders > 0 && `${countOf(folders, 'folder')} that cannot be read`,
    files > 0 && `${countOf(files, 'file')} that cannot be read`,
    long > 0 && `${countOf(long, 'file')} of more than 1 MB, which only files.read reads`,
  ].filter(Boolean);
  return parts.length > 0 ? `Left out: ${parts.join('; ')}.` : '';
}

function nameFits(way: string, wanted: string): boolean {
  const [whole, name] = [way.toLowerCase().replaceAll('\\', '/'), basename(way).toLowerCase()];
  if (wanted.includes('*'))
    return globMatcher(wanted)(name) || globMatcher(`*/${wanted.replaceAll('**/', '*')}`)(`/${whole}`);
  const words = wanted.split(/\s+/);
  return words.every((word) => whole.includes(word)) && words.some((word) => name.includes(basename(word)));
}

/** Matched in the masked text: otherwise a secret could be guessed letter by letter. Else why it is left out. */
async function matchingLines(path: string, wanted: string, context: ToolContext): Promise<string[] | 'files' | 'long'> {
  let text: string | undefined;
  try {
    const { size } = await stat(path);
    if (size > maxSearchedBytes) return 'long';
    text = decodeText(await readStart(path, size))?.replaceAll('\r\n', '\n');
  } catch (error) {
    return isMissingFile(error) ? [] : 'files';
  }
  if (!text?.toLowerCase().includes(wanted)) return [];
  const shown = shownPath(context, path);
  const length = wanted.split('\n').length;
  const lines = maskText(context.services, text)
    .split('\n')
    .flatMap((line, index, all) => {
      const at = (length > 1 ? all.slice(index, index + length).join('\n') : line).toLowerCase().indexOf(wanted);
      return at < 0 || at >= line.length
        ? []
        : `${shown}:${index + 1}: ${brief(wholeChars(line.slice(Math.max(0, at - 80), at + 400)), 240)}`;
    });
  return lines.length > maxLinesOfFile
    ? [...lines.slice(0, maxLinesOfFile), `${shown}: ${lines.length - maxLinesOfFile} more lines`]
    : lines;
}
