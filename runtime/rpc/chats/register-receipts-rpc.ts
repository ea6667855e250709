import { readId, readIdList } from '../../../common/fields/params.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { lineReceipts } from '../../sync/line-receipts.ts';
import { is, takesOnly } from '../schema.ts';

const receiptsParams = takesOnly(
  'Tells for lines of a chat which other devices hold them and which members can see them.',
  { conversationId: is.id, ids: is.list(is.text(), 200) },
  ['conversationId', 'ids'],
);

export function registerReceiptsRpc(registry: RpcRegistry): void {
  registry.add('sync.receipts', { agent: 'open', params: receiptsParams }, (params, { services }) => {
    const chat = services.chats.get(readId(params, 'conversationId'));
    return chat ? lineReceipts(services, chat.id, readIdList(params, 'ids')) : {};
  });
}
