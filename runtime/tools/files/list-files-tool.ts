import type { Dirent } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { byteSizeText } from '../../../common/sizes.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { dateAndTime } from '../../../common/time/format-time.ts';
import { keptFrom } from '../../security/gate/kept-from.ts';
import { personZone } from '../../storage/person-zone.ts';
import { defineTool } from '../define-tool.ts';
import { shownPart, skipField } from '../list-part.ts';
import { errorResult, textResult } from '../tool-result.ts';
import { existingPath, pathField } from './existing-path.ts';
import { fileObservation } from './file-observation.ts';
import { readEffect } from './workspace-paths.ts';

const maxEntries = 500;

export const listFilesTool = defineTool({
  name: 'files.list',
  description: 'Lists what is in a folder, with sizes and when each file was last changed.',
  direct: ['without-own-tools', 'without-shell'],
  fields: {
    path: pathField.maybe().about('Absolute, or from the workspace; default the workspace.'),
    ...skipField,
  },
  category: 'read',
  does: 'reads',
  shows: 'inside',
  remote: true,
  needs: { gate: 'read', files: ['path'], folders: true, series: true, byOt: ['files.listPath'] },
  describe: ({ path }, context) => readEffect(context, 'List', path),
  async run(args, context) {
    const { path: written, skip } = args;
    const { path, stats } = await existingPath(context, written);
    if (!stats.isDirectory()) return errorResult(`${written} is a file: files.read reads it.`);
    const isKept = keptFrom(context.services, context.runId);
    const all = await readdir(path, { withFileTypes: true });
    const entries = all.filter((entry) => !(entry.isFile() && isKept?.(join(path, entry.name))));
    entries.sort((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || (a.name < b.name ? -1 : 1));
    const zone = personZone(context.services);
    const { items, rest } = shownPart({ tool: 'files.list', args }, entries.slice(skip), maxEntries);
    const lines = await Promise.all(items.map((entry) => entryLine(path, entry, zone)));
    const text = [`${path} (${countOf(entries.length, 'entry', 'entries')})`, ...lines, ...(rest ? [rest] : [])].join(
      '\n',
    );
    return { ...textResult(text), structured: { observation: await fileObservation(path, 'list') } };
  },
});

async function entryLine(folder: string, entry: Dirent, zone: string): Promise<string> {
  if (entry.isDirectory()) return `${entry.name}/`;
  if (entry.isSymbolicLink()) return `${entry.name} (link)`;
  const stats = await lstat(join(folder, entry.name)).catch(() => undefined);
  return stats ? `${entry.name} (${byteSizeText(stats.size)}, ${dateAndTime(stats.mtimeMs, zone)})` : entry.name;
}
