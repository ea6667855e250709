import {
  type AppFileLimits,
  appFileLimits,
  checkAppBlock,
  checkAppFile,
} from '../../../../common/blocks/app-file-checks.ts';
import { appTodoBlocks } from '../../../../common/blocks/message/message-blocks.ts';
import { type ErrorCode, OstrelError, throwNotFound } from '../../../../common/errors.ts';
import { rejectParam } from '../../../../common/fields/params.ts';
import { isFileId } from '../../../../common/ids.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { blockTodo } from '../../../tasks/asks/block-todo.ts';
import { blockFilesOf, saveBlockFiles } from './block-files.ts';
import { reclaimFiles } from './line-files.ts';

interface HandBack {
  messageId: string;
  blockIndex: number;
  fileId: string;
}

/** Counts an uploaded file against the mini-app to-do that hands it back. A refused upload is not left lying about. */
export function handBackFile(services: Services, request: HandBack, limits = appFileLimits) {
  const { fileId } = request;
  if (!isFileId(fileId)) rejectParam('fileId', 'a file id');
  const file = guarded(services.log, 'mini-app file not looked up', () => services.files.get(fileId));
  const fresh = file !== undefined && Math.abs(services.clock.now() - file.createdAt) <= limits.freshMs;
  try {
    requireOpenAppTodo(services, request);
    return countFile(services, request, file ?? throwNotFound('File', { fileId }), fresh, limits);
  } catch (error) {
    if (fresh) reclaimFiles(services, () => [fileId], 'mini-app files');
    throw error;
  }
}

function requireOpenAppTodo(services: Services, { messageId, blockIndex }: HandBack): void {
  const line = services.chats.requireMessage(messageId);
  if (line.authorKind !== 'agent' || line.meta.via === 'bridge')
    rejectParam('messageId', 'a message written by an agent');
  if (!appTodoBlocks(line.body).some(({ index }) => index === blockIndex))
    rejectParam('blockIndex', 'a mini-app to-do');
  const todo = blockTodo(services, messageId, blockIndex) ?? throwNotFound('To-do', { messageId, blockIndex });
  if (isClosedStatus(todo.status)) {
    throw new OstrelError('conflict', 'This to-do is already finished.', { details: { taskId: todo.id } });
  }
}

function countFile(services: Services, request: HandBack, file: StoredFile, fresh: boolean, limits: AppFileLimits) {
  const { messageId, blockIndex, fileId } = request;
  const { ids, bytes } = blockFilesOf(services, messageId, blockIndex);
  const held = { count: ids.length, bytes };
  const refusal = (code: ErrorCode, text: string) =>
    new OstrelError(code, text, { details: { messageId, blockIndex, fileId, ...held } });

  const unfit = checkAppFile(file, limits);
  if (unfit) {
    // Refused uploads count too, or a mini-app could fill the disk with them.
    if (fresh) saveBlockFiles(services, messageId, blockIndex, { ids, bytes: bytes + file.size });
    throw refusal('bad_request', unfit);
  }
  if (ids.includes(fileId)) return { file, ...held };
  const full = checkAppBlock(held, file.size, limits);
  if (full) throw refusal('rate_limited', full);
  saveBlockFiles(services, messageId, blockIndex, { ids: [...ids, fileId], bytes: bytes + file.size });
  return { file, count: ids.length + 1, bytes: bytes + file.size };
}
