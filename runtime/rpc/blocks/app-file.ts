import { readString } from '../../../common/fields/params.ts';
import { handBackFile } from '../../org/chats/files/hand-back-file.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { is } from '../schema.ts';
import { blockRule, readBlockRef } from './block-params.ts';

const rule = blockRule('Hands an uploaded file back from a mini-app to-do.', { fileId: is.text() }, ['fileId']);

export function addAppFile(registry: RpcRegistry): void {
  registry.add('blocks.file', rule, (params, { services }) =>
    handBackFile(services, { ...readBlockRef(params), fileId: readString(params, 'fileId', { max: 64 }) }),
  );
}
