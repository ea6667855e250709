import { lstat, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { dropUndefined } from '../../common/columns.ts';
import { isPlainObject, tryParseJson } from '../../common/json.ts';
import type { ExportedAgent } from '../../common/methods/portability.ts';
import type { KnowledgeItem } from '../../common/records/knowledge.ts';
import { secretPatterns } from '../../common/redaction/secret-patterns.ts';
import { countOf } from '../../common/text/cut-text.ts';
import { listText, presentTexts } from '../../common/text/present-texts.ts';
import { joined } from '../../common/text/wording.ts';
import { isHeldFile } from '../../machine/files/held-files.ts';
import { isMissingFile } from '../../machine/files/read-text-file.ts';
import { noteHasEnded } from '../memory/knowledge/note-end.ts';
import type { Services } from '../services.ts';
import { agentFiles, agentFolderPath } from '../storage/agent-folder.ts';
import { isRejectedFile } from '../storage/text-files/rejected-file.ts';

const limits = { files: 200, fileBytes: 256 * 1024, notes: 500 };
/** What the agent read and did last: other people's words, and the person's own work. */
const ofLastTurn: string[] = [agentFiles.lastPrompt, agentFiles.lastRun];
const textFile = /\.(?:md|json|txt|ya?ml)$/i;

/** What goes along. */
export interface AgentExport {
  includeKnowledge?: boolean;
  /** What the owner has told the agent alone. */
  includeLines?: boolean;
}

/** One agent as a stored file that can go to another company. No saved secret leaves in it. */
export async function exportAgentFile(
  services: Pick<Services, 'clock' | 'log' | 'paths' | 'secrets' | 'files' | 'agents' | 'knowledge'>,
  agentId: string,
  { includeKnowledge = true, includeLines = false }: AgentExport = {},
): Promise<ExportedAgent> {
  const { agents, secrets, clock, files, log } = services;
  const { name, role, mode, skills, modelPolicy, avatar } = agents.require(agentId);
  const mask = (text: string) => maskKeyPatterns(secrets.redact(text));
  const masked = <Value>(value: Value): Value =>
    JSON.parse(JSON.stringify(value), (_, inner) => (typeof inner === 'string' ? mask(inner) : inner));
  const instructions = agents.instructions(agentId).readBy({ isOwner: includeLines });
  const isLeftOut = (path: string) =>
    ofLastTurn.includes(path) || (!includeLines && (path === agentFiles.human || isRejectedFile(path)));
  const { texts, tooMany, unread } = await folderTexts(services, agentId, isLeftOut, (path, text) => {
    if (path === agentFiles.manifest) return withoutPlace(text);
    return path === agentFiles.system && !includeLines ? `${instructions}\n` : text;
  });
  const { notes, older } = includeKnowledge ? await validNotes(services, agentId) : { notes: [], older: 0 };
  const content = {
    format: 'ostrel-agent',
    version: 4,
    exportedAt: clock.now(),
    agent: {
      ...masked({ name, role, mode, instructions, skills, modelPolicy }),
      avatar,
    },
    files: Object.fromEntries(texts.map((pathAndText) => masked(pathAndText))),
    knowledge: masked(notes.map(({ kind, title, body, tags, pinned }) => ({ kind, title, body, tags, pinned }))),
  };
  const bytes = Buffer.from(`${JSON.stringify(content, null, 2)}\n`);
  const file = await files.put(bytes, exportName(mask(name)), 'application/json');
  log.info('agent exported', { agentId, files: texts.length, knowledge: notes.length, fileId: file.id });
  const leftOut = [older > 0 && countOf(older, 'older note'), tooMany > 0 && countOf(tooMany, 'file')];
  const missing = [
    older + tooMany > 0 && `${listText(presentTexts(leftOut))} did not fit in.`,
    unread > 0 && `${countOf(unread, 'file or folder', 'files or folders')} could not be read.`,
  ];
  return dropUndefined({ ...file, note: joined(' ', missing) || undefined });
}

/** For keys that were written into a text and never saved. */
function maskKeyPatterns(text: string): string {
  return secretPatterns.reduce((rest, { pattern, chat = pattern, mark }) => rest.replace(chat, mark), text);
}

function exportName(name: string): string {
  return `${name.replace(/[^\p{L}\p{N} _-]/gu, '').trim() || 'agent'}.tamsel-agent.json`;
}

/**
 * The texts of the agent's folder by their path in it, in the order of the walk, and how many more there are. Hidden files stay
 * here.
 */
async function folderTexts(
  { paths }: Pick<Services, 'paths'>,
  agentId: string,
  isLeftOut: (path: string) => boolean,
  asSent: (path: string, text: string) => string,
): Promise<{ texts: [path: string, text: string][]; tooMany: number; unread: number }> {
  const top = agentFolderPath(paths.data, agentId);
  let tooMany = 0;
  let unread = 0;
  const texts: [string, string][] = [];
  const missed = (error: unknown) => {
    // It may have gone meanwhile.
    if (!isMissingFile(error)) unread++;
  };
  const takeFile = async (path: string) => {
    const file = join(top, path);
    const { size, nlink } = await lstat(file);
    if (nlink > 1 && isHeldFile(file)) return;
    if (size > limits.fileBytes || texts.length >= limits.files) tooMany++;
    else texts.push([path, asSent(path, await readFile(file, 'utf8'))]);
  };
  const takeFolder = async (folder: string) => {
    const entries = await readdir(join(top, folder), { withFileTypes: true }).catch(missed);
    for (const entry of (entries ?? []).sort((a, b) => (a.name < b.name ? -1 : 1))) {
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      if (entry.name.startsWith('.') || isLeftOut(path)) continue;
      if (entry.isDirectory()) await takeFolder(path);
      else if (entry.isFile() && textFile.test(entry.name)) await takeFile(path).catch(missed);
    }
  };
  await takeFolder('');
  return { texts, tooMany, unread };
}

/** The agent's id and home project mean nothing in another company. */
function withoutPlace(manifest: string): string {
  const parsed = tryParseJson(manifest);
  if (!isPlainObject(parsed)) return manifest;
  const { id: _id, home: _home, ...rest } = parsed;
  return `${JSON.stringify(rest, null, 2)}\n`;
}

/** The newest ones that hold, the oldest of them first, and how many more there are. */
async function validNotes(
  { knowledge, clock }: Pick<Services, 'clock' | 'knowledge'>,
  agentId: string,
): Promise<{ notes: KnowledgeItem[]; older: number }> {
  const pages: KnowledgeItem[][] = [];
  for (let page: KnowledgeItem[] | undefined; !page || page.length === limits.notes; ) {
    const offset = pages.length * limits.notes;
    page = await knowledge.list({ scope: 'agent', scopeId: agentId, limit: limits.notes, offset });
    pages.push(page);
  }
  const [notes = [], ...older] = pages.map((page) => page.filter((note) => !noteHasEnded(note, clock.now())));
  return { notes: notes.reverse(), older: older.flat().length };
}
