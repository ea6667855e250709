import { isAbsolute, resolve } from 'node:path';
import { rejectParam } from '../../../common/fields/params.ts';
import { exportChats } from '../../org/chats/export/export-chats.ts';
import type { AgentNeed } from '../../security/agent-need.ts';
import type { Handler } from '../registrar.ts';

export const writesToDir: AgentNeed = ({ dir }) =>
  typeof dir === 'string' ? { capability: 'write', path: dir } : 'open';

export const exportChosenChats: Handler<'chats.export'> = (params, { services }) => {
  const { conversationIds } = params;
  if (conversationIds.length === 0) rejectParam('conversationIds', 'at least one chat id');
  const { dir } = params;
  if (dir !== undefined && (!isAbsolute(dir) || dir.includes('\0'))) rejectParam('dir', 'an absolute folder path');
  return exportChats(services, { conversationIds, dir: dir && resolve(dir) });
};
