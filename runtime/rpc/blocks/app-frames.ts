import { appBlockHtml } from '../../../common/blocks/message/message-blocks.ts';
import { sandboxDocument } from '../../../common/blocks/sandbox-document.ts';
import { throwNotFound } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { sandboxPolicy } from '../../server/http/static/content-policy.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import type { Services } from '../../services.ts';
import type { BlockRef } from '../../tasks/asks/block-todo.ts';
import { blockRule, readBlockRef } from './block-params.ts';
import { sandboxSignerOf } from './sandbox-signer.ts';

/** Three ways to frame a mini-app: the window takes its HTML, the web app an address, a phone the whole document. */
export function addAppFrameMethods(registry: RpcRegistry): void {
  registry.add('blocks.appHtml', blockRule("Gives a mini-app's HTML."), (params, { services }) => {
    const block = readBlockRef(params);
    return { html: requireAppHtml(services, block, { messageId: block.messageId }) };
  });

  registry.add('blocks.sandboxUrl', blockRule('Gives a short-lived address of a mini-app.'), (params, { services }) => {
    const block = readBlockRef(params);
    requireAppHtml(services, block);
    return sandboxSignerOf(services).mint(block.messageId, block.blockIndex);
  });

  const documentRule = blockRule("Gives a mini-app's page and the policy to frame it with.");
  registry.add('blocks.sandboxDoc', documentRule, async (params, { services, extras }) => {
    const html = requireAppHtml(services, readBlockRef(params));
    return { html: sandboxDocument(html, await extras.ui.sandboxHelper()), policy: sandboxPolicy };
  });
}

export function requireAppHtml({ chats }: Services, block: BlockRef, details: JsonObject = { ...block }): string {
  return (
    appBlockHtml(chats.requireMessage(block.messageId).body, block.blockIndex) ?? throwNotFound('Mini-app', details)
  );
}
