import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { addAnswerBlock } from './answer-block.ts';
import { addAppEvent } from './app-event.ts';
import { addAppFile } from './app-file.ts';
import { addAppFrameMethods } from './app-frames.ts';
import { addBlockState } from './block-state.ts';

export function registerBlocksRpc(registry: RpcRegistry): void {
  addAnswerBlock(registry);
  addBlockState(registry);
  addAppFrameMethods(registry);
  addAppEvent(registry);
  addAppFile(registry);
}
