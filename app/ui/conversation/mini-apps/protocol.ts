import { attempt } from '../../../../common/attempt.ts';
import { uiLimits, utf8Bytes } from '../../../../common/blocks/limits.ts';
import type { AppAttrs } from '../../../../common/blocks/message/app-attrs.ts';
import { clamp } from '../../../../common/clamp.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asText, isPlainObject } from '../../../../common/json.ts';

export interface AppBlock {
  messageId: string;
  index: number;
  attrs: AppAttrs;
}

export interface FrameRequest {
  id?: number | string;
  method: string;
  params: JsonObject;
}

export type DisplayMode = 'inline' | 'fullscreen';

export const miniAppLimitValues = {
  messageBytes: uiLimits.appMessageBytes,
  messagesPerSecond: 5,
  actionsPerMinute: 30,
};

const actionTools: unknown[] = ['ot_event', 'ot_complete', 'ot_upload', 'ot_record'];
const wordTools = ['ot_event', 'ot_complete', 'ot_state_set', 'ot_upload'];

/** A message that repeats one list within itself is small to send and endless to write out, so the count gives up early. */
export function appMessageSize(data: unknown): number {
  let left = 8 * miniAppLimitValues.messageBytes;
  function count(key: string, value: unknown): unknown {
    left -= 1 + key.length + (typeof value === 'string' ? value.length : 0);
    if (left < 0) throw new RangeError('Too large to measure');
    return value;
  }
  return attempt(() => utf8Bytes(JSON.stringify(data, count) ?? '')) ?? Infinity;
}

export function readFrameRequest(data: unknown): FrameRequest | undefined {
  const { jsonrpc, id, method, params = {} } = asObject(data);
  if (jsonrpc !== '2.0' || typeof method !== 'string' || !method || method.length > 100 || !isPlainObject(params))
    return undefined;
  return id === undefined || typeof id === 'number' || (typeof id === 'string' && id.length <= 64)
    ? { id, method, params }
    : undefined;
}

export function isAppResponse(data: unknown): boolean {
  return (
    isPlainObject(data) &&
    data.jsonrpc === '2.0' &&
    !('method' in data) &&
    'id' in data &&
    ('result' in data || 'error' in data)
  );
}

export function isAppAction({ method, params }: FrameRequest): boolean {
  return (
    method === 'ui/message' ||
    method === 'ui/open-link' ||
    (method === 'tools/call' && actionTools.includes(params.name))
  );
}

/** By which way an app passes on what the person wrote or gave in it; nothing for all else that it sends. */
export function wayOfWords({ method, params: { name } }: FrameRequest): string | undefined {
  if (method === 'ui/message') return method;
  return method === 'tools/call' ? wordTools.find((tool) => tool === name) : undefined;
}

/** Why a file that the person gave to the app was not taken. */
export function refusedFile({ params }: FrameRequest, { isError, content }: JsonObject): string | undefined {
  if (!isError || params.name !== 'ot_upload') return undefined;
  return `A file from this mini-app was not taken: ${asText(asObject([content].flat()[0]).text)}`;
}

export function frameHeightOf(reported: unknown): number | undefined {
  const height = typeof reported === 'string' || typeof reported === 'number' ? Number(reported) : 0;
  return Number.isFinite(height) && height > 0 ? clamp(Math.ceil(height), 24, 4000) : undefined;
}

export function appMessageText({ content }: JsonObject): string {
  const text =
    typeof content === 'string'
      ? content
      : [content]
          .flat()
          .map((part) => asText(asObject(part).text))
          .join('\n');
  return text.trim();
}

export function toolResult(structuredContent: JsonObject): JsonObject {
  return { content: [{ type: 'text', text: 'ok' }], structuredContent };
}

export function toolError(text: string): JsonObject {
  return { isError: true, content: [{ type: 'text', text: text.slice(0, 300) }] };
}

/** The sliding windows of one frame. A refused message is not counted. */
export class MiniAppLimits {
  #messages: number[] = [];
  #actions: number[] = [];

  allow(isAction: boolean, now: number): boolean {
    this.#messages = this.#messages.filter((at) => now - at < 1000);
    this.#actions = this.#actions.filter((at) => now - at < 60_000);
    if (this.#messages.length >= miniAppLimitValues.messagesPerSecond) return false;
    if (isAction && this.#actions.length >= miniAppLimitValues.actionsPerMinute) return false;
    if (isAction) this.#actions.push(now);
    this.#messages.push(now);
    return true;
  }
}
