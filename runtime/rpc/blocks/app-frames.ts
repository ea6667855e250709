import { appBlockHtml } from '../../../common/blocks/message/message-blocks.ts';
import { sandboxDocument } from '../../../common/blocks/sandbox-document.ts';
import { sandboxPolicy } from '../../../common/content-policy.ts';
import { throwNotFound } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import type { BlockRef } from '../../tasks/asks/block-todo.ts';
import type { Handler } from '../registrar.ts';
import { sandboxSignerOf } from './sandbox-signer.ts';

// Three ways to frame a mini-app: the window takes its HTML, the web app an address, a phone the whole document.

export const getAppHtml: Handler<'blocks.appHtml'> = ({ messageId, blockIndex }, { services }) => ({
  html: requireAppHtml(services, { messageId, blockIndex }, { messageId }),
});

export const getSandboxUrl: Handler<'blocks.sandboxUrl'> = ({ messageId, blockIndex }, { services }) => {
  requireAppHtml(services, { messageId, blockIndex });
  return sandboxSignerOf(services).mint(messageId, blockIndex);
};

export const getSandboxDoc: Handler<'blocks.sandboxDoc'> = async (params, { services, extras }) => {
  const html = requireAppHtml(services, { ...params });
  return { html: sandboxDocument(html, await extras.ui.sandboxHelper()), policy: sandboxPolicy };
};

export function requireAppHtml({ chats }: Services, block: BlockRef, details: JsonObject = { ...block }): string {
  return (
    appBlockHtml(chats.requireMessage(block.messageId).body, block.blockIndex) ?? throwNotFound('Mini-app', details)
  );
}
