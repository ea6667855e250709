import { existsSync } from 'node:fs';
import { mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isEditNote } from '../../../../common/chats/line-rules.ts';
import type { ChatExport } from '../../../../common/chats/method-answers.ts';
import { appendFile, copyFile, writeFile } from '../../../../machine/files/open-file.ts';
import type { Services } from '../../../services.ts';
import { messageFileIds } from '../files/line-files.ts';
import { chatFolderName, makeExportRoot, writeThroughTemp } from './export-folders.ts';
import { type ChatMonth, chatMonths, monthPages } from './export-queries.ts';
import { chatExportRecord, type ExportWords, exportWords, messageExportLine } from './export-records.ts';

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
  const files = await copyStoredFiles(services, progress.fileIds, join(dir, 'files'));
  return { dir, chats: chats.length, messages: progress.messages, files };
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

/** A file that is gone, or whose bytes no linked PC can bring, is not counted. */
async function copyStoredFiles({ files }: Services, fileIds: Set<string>, folder: string): Promise<number> {
  let copied = 0;
  for (const id of fileIds) {
    const source = files.get(id) && (await files.local(id));
    if (!source || !existsSync(source)) continue;
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeThroughTemp(join(folder, id), (temp) => copyFile(source, temp));
    copied++;
  }
  return copied;
}
