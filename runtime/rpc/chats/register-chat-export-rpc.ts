import { isAbsolute, resolve } from 'node:path';
import { readIdList, readOptionalString, rejectParam } from '../../../common/fields/params.ts';
import { exportChats } from '../../org/chats/export/export-chats.ts';
import type { AgentNeed } from '../../security/agent-need.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { is, nullable, takesOnly } from '../schema.ts';
import { addDirectChat } from './direct-chat.ts';

const maxChats = 500;
const maxPath = 1024;

const exportParams = takesOnly('Writes chats with their lines and attachments into a folder of plain files.', {
  conversationIds: is.list(is.text(), maxChats),
  dir: nullable(is.text(maxPath)),
});

const writesToDir: AgentNeed = ({ dir }) => (typeof dir === 'string' ? { capability: 'write', path: dir } : 'open');

export function registerChatExportRpc(registry: RpcRegistry): void {
  addDirectChat(registry);
  registry.add('chats.export', { agent: writesToDir, secure: true, params: exportParams }, (params, { services }) => {
    const conversationIds = readIdList(params, 'conversationIds', maxChats);
    if (conversationIds.length === 0) rejectParam('conversationIds', 'at least one chat id');
    const dir = readOptionalString(params, 'dir', { max: maxPath });
    if (dir !== undefined && (!isAbsolute(dir) || dir.includes('\0'))) rejectParam('dir', 'an absolute folder path');
    return exportChats(services, { conversationIds, dir: dir && resolve(dir) });
  });
}
