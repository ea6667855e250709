import { blockMethods } from '../../../common/methods/blocks.ts';
import { registrar } from '../registrar.ts';
import { sendAppEvent } from './app-event.ts';
import { getAppHtml, getSandboxDoc, getSandboxUrl } from './app-frames.ts';
import { answerBlock, handBackAppFile, readOrStoreBlockState } from './blocks.ts';
import { listApps } from './list-apps.ts';

export const registerBlocksRpc = registrar(blockMethods, {
  'blocks.answer': { agent: 'open', run: answerBlock },
  'blocks.state': { agent: 'open', run: readOrStoreBlockState },
  'blocks.apps': { agent: 'open', run: listApps },
  'blocks.appHtml': { agent: 'open', run: getAppHtml },
  'blocks.sandboxUrl': { agent: 'open', run: getSandboxUrl },
  'blocks.sandboxDoc': { agent: 'open', run: getSandboxDoc },
  'blocks.event': { agent: 'open', run: sendAppEvent },
  'blocks.file': { agent: 'open', run: handBackAppFile },
});
