import { type Message, withFiles } from '../../../../common/records/message.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { listText } from '../../../../common/text/present-texts.ts';
import { mainThread } from '../../../../common/threads.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import { hasFileRefs } from '../../../media/block-file-refs.ts';
import type { HandedFile } from '../../../media/blocks/agent-attachments.ts';
import { attachmentsFromUploads } from '../../../media/blocks/agent-attachments.ts';
import { openToTurn } from '../../../media/blocks/files-of-turn.ts';
import { rewriteFileBlocks } from '../../../media/blocks/rewrite-file-blocks.ts';
import { folderOfRun } from '../../../media/paths/folder-of-run.ts';
import { attachedForOthers, blocksForOthers } from '../../../media/vision/photos-for-others.ts';
import type { Services } from '../../../services.ts';
import { addRepairNotes } from '../../../turns/repair-notes.ts';
import { threadOfTurn } from '../../../visibility/colleague-turn.ts';
import { attachmentFileIds, reclaimFiles } from './line-files.ts';

const handedNamespace = 'files.handed';

/** With the line itself: what an engine hands over is in memory alone until it is stored. */
export function noteHandedFiles(
  { kv, clock }: Pick<Services, 'kv' | 'clock'>,
  lineId: string,
  files: HandedFile[],
): void {
  const names = files.map(({ name }) => name);
  if (names.length > 0) kv.set(handedNamespace, lineId, names, clock.now());
}

/** After a crash: nobody else could tell the agent that its line went out without them. */
export function tellOfLostFiles(services: Services): void {
  for (const { key: lineId, value: names = [] } of services.kv.list<string[]>(handedNamespace)) {
    const line = services.chats.message(lineId);
    const note = `My message "${brief(line?.body ?? '', 60)}" went out without ${listText(names)}: Tamsel stopped before that was stored. If it is still wanted, I make it again.`;
    if (line) addRepairNotes(services, line.authorId, threadOf(services, line), [note]);
    services.kv.delete(handedNamespace, lineId);
  }
}

function threadOf(services: Services, { runId }: Message): string {
  return runId ? threadOfTurn(services, { runId }) : mainThread;
}

/** Stores the files an agent's line names or brings. Gives the line as it then stands, unless it was deleted meanwhile. */
export async function importOutputs(
  services: Services,
  posted: Message,
  handed: HandedFile[],
  isRepeat = false,
): Promise<Message | undefined> {
  const { id: messageId, conversationId: chatId, authorId: agentId, body, runId } = posted;
  const attempt = <T>(step: () => Promise<T>) =>
    guardedAsync(services.log, 'agent outputs not imported', step, { messageId });
  const namesFiles = posted.state === 'final' && hasFileRefs(body);
  const rewrite = async () => {
    const maySee = openToTurn(services, { runId, chatId, lineId: messageId });
    const stored = await rewriteFileBlocks(services, { body, agentId, folder: folderOfRun(services, runId), maySee });
    return { ...stored, body: await blocksForOthers(services, chatId, stored.body) };
  };
  const rewritten = namesFiles ? await attempt(rewrite) : undefined;
  const uploaded = handed.length > 0 ? await attempt(() => attachmentsFromUploads(services, handed)) : undefined;
  const lacking = uploaded?.errors ?? [];
  for (const error of lacking) services.log.warn('engine file not stored', { messageId, error });
  const attachments = (await attempt(() => attachedForOthers(services, chatId, uploaded?.attachments ?? []))) ?? [];

  services.kv.delete(handedNamespace, messageId);
  const line = services.chats.message(messageId);
  const unchanged = line?.body === body;
  if (!unchanged) reclaimFiles(services, () => rewritten?.files.map(({ id }) => id) ?? []);
  if (!line) {
    reclaimFiles(services, () => attachmentFileIds(attachments));
    return undefined;
  }
  const imported = {
    ...line,
    body: unchanged && rewritten ? rewritten.body : line.body,
    attachments: withFiles(line.attachments, attachments),
  };
  if (imported.body !== line.body || attachments.length > 0) services.chats.messageStore.update(imported);
  const missing =
    lacking.length > 0 ? [`My last message went out without some of its files. ${lacking.join(' ')}`] : [];
  if (!isRepeat) addRepairNotes(services, agentId, threadOf(services, line), [...(rewritten?.notes ?? []), ...missing]);
  return imported;
}
