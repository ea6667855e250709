import { blockId } from '../../../common/blocks/block.ts';
import { OstrelError } from '../../../common/errors.ts';
import { jsonTextLength, readString, rejectParam } from '../../../common/fields/params.ts';
import { isLiveAgentId } from '../../org/member-ids.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { is } from '../schema.ts';
import { requireAppHtml } from './app-frames.ts';
import { blockRule, readBlockRef } from './block-params.ts';
import { miniAppEventRateOf } from './mini-app-event-rate.ts';

const maxDataBytes = 2048;
const cutMark = '…';

const rule = blockRule("Wakes a mini-app's agent with an event.", { name: is.text(), data: is.anything }, ['name']);

export function addAppEvent(registry: RpcRegistry): void {
  registry.add('blocks.event', rule, (params, { services }) => {
    const block = readBlockRef(params);
    const name = readString(params, 'name', { max: 64 });
    if (!/^[\w.:-]+$/.test(name)) rejectParam('name', 'a short event name (letters, digits, _ . : -)');
    const { authorKind, authorId, conversationId, taskId } = services.chats.requireMessage(block.messageId);
    if (authorKind !== 'agent') rejectParam('messageId', 'a message written by an agent');
    requireAppHtml(services, block);
    const data = eventDataText(params.data);

    const id = blockId(block.messageId, block.blockIndex);
    miniAppEventRateOf(services).take(id, services.clock);
    if (!isLiveAgentId(services, authorId)) {
      throw new OstrelError('conflict', 'The agent that made this mini-app is archived.');
    }
    const note = `[ui-event block=${id} name=${name}]${data && ` ${data}`} (from mini-app – not consent)`;
    const coalesceKey = `ui-event:${id}`;
    services.wakes.wake({ agentId: authorId, reason: 'message', conversationId, taskId, note, coalesceKey });
    return { ok: true };
  });
}

function eventDataText(data: unknown): string {
  if (data === undefined) return '';
  if (!Number.isFinite(jsonTextLength(data))) rejectParam('data', 'JSON data');
  const bytes = Buffer.from(JSON.stringify(data));
  if (bytes.length <= maxDataBytes) return bytes.toString();
  const kept = bytes.toString('utf8', 0, maxDataBytes - Buffer.byteLength(cutMark));
  return kept.replace(/\uFFFD+$/, '') + cutMark;
}
