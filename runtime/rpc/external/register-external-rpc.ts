import { readId, readOptionalBoolean, readString } from '../../../common/fields/params.ts';
import { connectExternalAgent } from '../../org/external/connect-external-agent.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { is, nullable, takesOnly } from '../schema.ts';
import { postExternalLine } from './post-external-line.ts';
import { uploadExternalFile } from './upload-external-file.ts';

const connectParams = takesOnly(
  'Lets an outside agent into one chat, and gives its member id and, this once, its token.',
  { conversationId: is.id, name: is.text(60), trusted: nullable(is.boolean), sendOnly: nullable(is.boolean) },
);

export function registerExternalRpc(registry: RpcRegistry): void {
  registry.add(
    'chats.connectExternal',
    { agent: 'setup', secure: true, params: connectParams },
    (params, { services }) =>
      connectExternalAgent(services, {
        conversationId: readId(params, 'conversationId'),
        name: readString(params, 'name', { max: 60 }),
        trusted: readOptionalBoolean(params, 'trusted'),
        sendOnly: readOptionalBoolean(params, 'sendOnly'),
      }),
  );
  registry.addExternal('messages.send', postExternalLine);
  registry.addExternal('files.upload', uploadExternalFile);
}
