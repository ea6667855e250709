import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { refuseHeldFile } from '../../../machine/files/held-files.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { existingPath, pathField } from '../../tools/files/existing-path.ts';
import { verdictFor } from '../../tools/pipeline/pass-gate.ts';
import { pcByNumber } from '../../tools/remote/pc-by-number.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { FileCopy } from './send-file.ts';

const maxFiles = 200_000;

interface Walk {
  files: { rel: string; size: number }[];
  emptyFolders: string[];
  /** They lead to folders, or to what the agent may not read, and are not followed. */
  links: number;
}

export const sendFileTool = defineTool({
  name: 'devices.send_file',
  description:
    'Sends my file or folder (with everything in it) to a linked PC: into at there, else into the same folder when that PC has it, else its inbox; a taken name gets " (2)". Run on that PC (device) with to: this PC, it fetches one instead.',
  fields: {
    to: is.integer(1).about("A PC's number (legend, devices.list)."),
    path: pathField,
    at: is.text(1024).maybe().about('An absolute folder on that PC.'),
  },
  category: 'write_local',
  does: 'adds',
  shows: 'theirs',
  remote: true,
  needs: {
    files: ['path'],
    // What is sent there is written without a question of its own, and on a colleague's PC it is theirs.
    more({ to, path, at = dirname(path) }, { services, runId }) {
      const pc = pcByNumber(services, to);
      if ('error' in pc) return [];
      const isOthers = !pc.self && !services.pcs.isOwnPc(pc.id);
      const message = { capability: 'message' } as const;
      if (colleaguesBehind(services, runId).length === 0) return isOthers ? [message] : [];
      return [message, { capability: 'write', path: at, isFolder: true, elsewhere: pc.name }];
    },
    byOt: [],
  },
  refusedNow({ services, runId }, { to }) {
    const pc = pcByNumber(services, to, runId);
    if ('error' in pc) return pc.error;
    return pc.self ? `${pc.name} is the PC the file already lies on.` : undefined;
  },
  // Who owns the other PC, its needs ask about.
  reaches: 'nobody',
  describe({ to, path, at }, { services }) {
    const pc = pcByNumber(services, to);
    const name = 'error' in pc ? `PC ${to}` : pc.name;
    const summary = `Send ${cutText(path, 80)} to ${name}${at ? ` (${cutText(at, 60)})` : ''}`;
    return { summary, resource: path, reversible: false, external: true };
  },
  async run({ to, path: written, at }, context) {
    const { services, agent, conversationId: chatId, taskId, signal } = context;
    const pc = pcByNumber(services, to);
    if ('error' in pc) throwBadRequest(pc.error);
    const { path, stats } = await existingPath(context, written);
    const isFolder = stats.isDirectory();
    if (!isFolder && !stats.isFile()) throwBadRequest(`There is no file or folder at ${written}.`);
    if (!isFolder) refuseHeldFile(path);
    const mayRead = (link: string) => verdictFor(context, { capability: 'read', path: link }) === 'open';
    const walk = isFolder ? await walkFolder(path, mayRead) : undefined;
    const total = walk ? walk.files.reduce((sum, { size }) => sum + size, 0) : stats.size;
    const copy = new FileCopy(services, pc, { name: basename(path), total, files: walk?.files.length, signal });
    const from = { from: dirname(path), at, agentId: agent.id, agentName: agent.name, chatId, taskId };
    try {
      const { note, landing } = await copy.begin({ folder: isFolder, ...from });
      for (const rel of walk?.emptyFolders ?? []) await copy.send({ rel, dir: true });
      for (const { rel, size } of walk?.files ?? []) await copy.sendFile(join(path, rel), size, rel);
      const placed = walk ? await copy.send({ done: true }) : await copy.sendFile(path, total);
      return dropUndefined({
        ok: true,
        sentTo: pc.name,
        path: placed.path ?? landing,
        files: placed.files,
        bytes: total,
        linksNotFollowed: walk?.links || undefined,
        resumed: copy.resumed || undefined,
        note,
      });
    } catch (error) {
      await copy.abort();
      throw error;
    }
  },
});

/** A file that a link leads to may lie where the agent may not read. */
async function walkFolder(root: string, mayRead: (link: string) => boolean): Promise<Walk> {
  const walk: Walk = { files: [], emptyFolders: [], links: 0 };
  const visit = async (folder: string): Promise<void> => {
    const entries = await readdir(join(root, folder), { withFileTypes: true });
    if (entries.length === 0 && folder) walk.emptyFolders.push(folder);
    for (const entry of entries.sort((a, b) => a.name.localeCompare(b.name))) {
      const rel = folder ? `${folder}/${entry.name}` : entry.name;
      const target = await stat(join(root, rel)).catch(() => undefined);
      if (entry.isDirectory()) await visit(rel);
      else if (target?.isFile() && (entry.isFile() || mayRead(join(root, rel)))) {
        refuseHeldFile(join(root, rel));
        walk.files.push({ rel, size: target.size });
      } else walk.links++;
      if (walk.files.length > maxFiles) {
        const text = `${basename(root)} holds more than 200,000 files – send a smaller folder, or pack it first.`;
        throw new OstrelError('conflict', text);
      }
    }
  };
  await visit('');
  return walk;
}
