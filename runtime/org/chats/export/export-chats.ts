import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { chatTitleFor } from '../../../../common/chats/chat-title.ts';
import { isExternalId, lastIdPart } from '../../../../common/chats/external-ids.ts';
import { messageLevel } from '../../../../common/chats/line-levels.ts';
import { isEditNote } from '../../../../common/chats/line-rules.ts';
import type { ChatExport } from '../../../../common/chats/method-answers.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { OstrelError, systemErrorCode } from '../../../../common/errors.ts';
import { humanId, isOtherHuman, systemId } from '../../../../common/ids.ts';
import type { Conversation } from '../../../../common/records/conversation.ts';
import { type Message, messageFromRow } from '../../../../common/records/message.ts';
import { redactText } from '../../../../common/redaction/redact-text.ts';
import { compareText } from '../../../../common/text/compare-text.ts';
import { freeName } from '../../../../common/text/free-name.ts';
import { slugOf } from '../../../../common/text/slug.ts';
import { moveIntoPlace } from '../../../../machine/files/move-into-place.ts';
import { appendFile, copyFile, writeFile } from '../../../../machine/files/open-file.ts';
import type { Services } from '../../../services.ts';
import type { Database } from '../../../storage/database.ts';
import { knownMemberName } from '../../../visibility/member-names.ts';
import { messageFileIds } from '../files/line-files.ts';

const maxRootsPerStamp = 99;
const pageSize = 500;
const monthOfLine = `strftime('%Y-%m', created_at / 1000, 'unixepoch')`;

/** What the chats of one export share and add up. */
interface Progress {
  words: ExportWords;
  messages: number;
  fileIds: Set<string>;
}

const monthFile = /^(\d{4}-\d\d)\.jsonl$/;

/** Writes chats as plain files: a folder for each, and one for all their attachments. */
export async function exportChats(
  services: Services,
  what: { conversationIds: string[]; dir?: string },
): Promise<ChatExport> {
  const chats = what.conversationIds.map((id) => services.chats.require(id));
  const dir = what.dir ?? (await makeExportRoot(services));
  const progress: Progress = { words: exportWords(services), messages: 0, fileIds: new Set() };
  const folders = new Set<string>();
  for (const chat of chats) {
    const record = chatExportRecord(services, chat, progress.words);
    const folder = chatFolderName(chat.id, record.title.trim() || record.displayTitle, folders);
    folders.add(folder);
    await writeExportChat(services, progress, record, join(dir, folder));
  }
  const copied = await copyStoredFiles(services, progress.fileIds, join(dir, 'files'));
  return { dir, chats: chats.length, messages: progress.messages, ...copied };
}

async function writeExportChat(
  services: Services,
  progress: Progress,
  record: { id: string },
  folder: string,
): Promise<void> {
  const messages = join(folder, 'messages');
  await mkdir(messages, { recursive: true, mode: 0o700 });
  await writeThroughTemp(join(folder, 'chat.json'), (temp) => writeFile(temp, `${JSON.stringify(record, null, 2)}\n`));

  const months = chatMonths(services.db, record.id);
  for (const month of months) {
    const target = join(messages, `${month.name}.jsonl`);
    await writeThroughTemp(target, (temp) => writeExportMonth(services, progress, record.id, month, temp));
  }
  // An earlier export into this folder may have had months whose lines are deleted by now.
  for (const file of await readdir(messages)) {
    const month = monthFile.exec(file)?.[1];
    if (month && !months.some(({ name }) => name === month)) await rm(join(messages, file));
  }
}

/** Says whether the month had a line to write. */
async function writeExportMonth(
  services: Services,
  progress: Progress,
  chatId: string,
  month: ChatMonth,
  path: string,
) {
  const before = progress.messages;
  for (const page of monthPages(services.db, chatId, month)) {
    const lines = page.filter((line) => !isEditNote(line));
    await appendFile(
      path,
      lines.map((line) => `${JSON.stringify(messageExportLine(line, progress.words))}\n`).join(''),
    );
    progress.messages += lines.length;
    for (const id of lines.flatMap(messageFileIds)) progress.fileIds.add(id);
  }
  return progress.messages > before;
}

/** A deleted file is not counted. `missing`: no linked PC can bring its bytes now. */
async function copyStoredFiles(
  { files }: Services,
  fileIds: Set<string>,
  folder: string,
): Promise<Pick<ChatExport, 'files' | 'missing'>> {
  const count = { files: 0, missing: 0 };
  for (const id of fileIds) {
    if (!files.get(id)) continue;
    const source = await files.local(id);
    if (!existsSync(source)) {
      count.missing++;
      continue;
    }
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeThroughTemp(join(folder, id), (temp) => copyFile(source, temp));
    count.files++;
  }
  return count;
}

/** Making the folder is what claims its name, so two exports at once never share one. */
async function makeExportRoot({ paths, clock }: Services): Promise<string> {
  const exports = join(paths.data, 'exports');
  await mkdir(exports, { recursive: true, mode: 0o700 });
  const stamp = new Date(clock.now()).toISOString().slice(0, 19).replace(/[T:]/g, '-');
  for (let n = 1; n <= maxRootsPerStamp; n++) {
    const root = join(exports, `chats-${stamp}${n === 1 ? '' : `-${n}`}`);
    try {
      await mkdir(root, { mode: 0o700 });
      return root;
    } catch (error) {
      if (systemErrorCode(error) !== 'EEXIST') throw error;
    }
  }
  throw new OstrelError('conflict', 'Too many exports in this minute. Try again shortly.');
}

/** The ids "1.1.23" and "1.12.3" have one tail, so a name can be `taken` by another chat of the same title. */
function chatFolderName(chatId: string, title: string, taken: ReadonlySet<string>): string {
  const slug = slugOf(title, 40);
  const tail = chatId
    .replace(/[^a-z0-9]/gi, '')
    .slice(-8)
    .toLowerCase();
  const name = `${slug || 'chat'}-${tail || 'chat'}`;
  return freeName(name, (free) => taken.has(free));
}

/** Nobody finds half a file. When `write` answers false, there is nothing to keep and the target goes. */
async function writeThroughTemp(target: string, write: (temp: string) => Promise<unknown>): Promise<void> {
  const temp = `${target}.${randomBytes(4).toString('hex')}.tmp`;
  try {
    if ((await write(temp)) === false) await rm(target, { force: true });
    else moveIntoPlace(temp, target);
  } finally {
    await rm(temp, { force: true });
  }
}

/** How one export names members and masks texts. */
interface ExportWords {
  nameOf(memberId: string): string;
  mask(text: string): string;
}

function exportWords(services: Services): ExportWords {
  const names = new Map<string, string>();
  return {
    nameOf(memberId) {
      const name = names.get(memberId) ?? exportNameOf(services, memberId);
      names.set(memberId, name);
      return name;
    },
    // When the vault fails, whatever looks like a secret is still kept out of a file that is meant to be handed on.
    mask(text) {
      try {
        return services.secrets.redact(text);
      } catch {
        return redactText(text);
      }
    },
  };
}

function exportNameOf(services: Services, memberId: string): string {
  if (memberId === systemId) return 'System';
  if (isExternalId(memberId)) return lastIdPart(memberId).trim() || 'External';
  const name = knownMemberName(services, memberId);
  if (memberId === humanId) return name ?? 'Owner';
  return name ?? (isOtherHuman(memberId) ? 'Former colleague' : memberId);
}

/** The content of `chat.json`. */
function chatExportRecord(services: Services, chat: Conversation, { nameOf, mask }: ExportWords) {
  const { id, titleNamed, createdBy, createdAt, archivedAt, settings } = chat;
  const current = services.chats.members(id);
  const former = services.chats.conversationStore
    .members(id, true)
    .filter(({ leftAt }) => leftAt !== undefined)
    .sort((a, b) => a.joinedAt - b.joinedAt || compareText(a.memberId, b.memberId));
  return {
    format: 'ostrel-chat',
    v: 1,
    id,
    title: mask(chat.title),
    titleNamed,
    createdBy,
    createdAt,
    displayTitle: mask(chatTitleFor(chat, current, humanId, nameOf)),
    settings: {
      direct: settings.direct || undefined,
      hiddenFromList: settings.hiddenFromList || undefined,
      parentId: settings.parentId,
    },
    members: [...current, ...former].map(({ memberId, kind, role, joinedAt, leftAt }) => {
      return { id: memberId, kind, name: nameOf(memberId), role, joinedAt, leftAt };
    }),
    origin: { deviceId: services.pcs.self()?.id },
    archivedAt,
  };
}

/** One line of a month file. What is undefined is left out by JSON. */
function messageExportLine(line: Message, { nameOf, mask }: ExportWords) {
  const { id, seq, kind, authorId, attachments, mentions, replyTo, taskId, state, createdAt, editedAt } = line;
  const { model, modelHint, status, imported } = line.meta;
  const meta = dropUndefined({
    model: typeof model === 'string' ? model : undefined,
    modelHint,
    status: status && { type: status.type, text: mask(status.text) },
    imported: imported === true || undefined,
  });
  return {
    id,
    seq,
    author: { id: authorId, kind: line.authorKind, name: nameOf(authorId) },
    kind,
    level: messageLevel(line),
    body: mask(line.body),
    attachments,
    mentions: mentions.length > 0 ? mentions : undefined,
    replyTo,
    taskId,
    state: state === 'failed' || state === 'stopped' ? state : undefined,
    meta: Object.keys(meta).length > 0 ? meta : undefined,
    createdAt,
    editedAt,
  };
}

/** A UTC month "YYYY-MM", and between which sequence numbers its lines lie. */
interface ChatMonth {
  name: string;
  firstSeq: number;
  lastSeq: number;
}

function chatMonths(db: Database, chatId: string): ChatMonth[] {
  return db.all<ChatMonth>(
    `SELECT ${monthOfLine} AS name, min(seq) AS firstSeq, max(seq) AS lastSeq FROM messages
     WHERE conversation_id = ? AND state <> 'streaming' GROUP BY 1 HAVING name IS NOT NULL ORDER BY 1`,
    [chatId],
  );
}

/** A month's settled lines, a page at a time, so that a long chat is never in memory at once. */
function* monthPages(db: Database, chatId: string, { name, firstSeq, lastSeq }: ChatMonth): Generator<Message[]> {
  const sql = `SELECT * FROM messages WHERE conversation_id = ? AND seq BETWEEN ? AND ? AND state <> 'streaming'
    AND ${monthOfLine} = ? ORDER BY seq LIMIT ${pageSize}`;
  for (let next = firstSeq; ; ) {
    const page = db.all(sql, [chatId, next, lastSeq, name]).map(messageFromRow);
    const last = page.at(-1);
    if (!last) return;
    yield page;
    next = last.seq + 1;
  }
}
