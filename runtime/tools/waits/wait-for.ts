import { isAbsolute, win32 } from 'node:path';
import { throwBadRequest } from '../../../common/errors.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { isPlainObject, type JsonObject, trimmed } from '../../../common/json.ts';
import { requireToolChat } from '../chat-context.ts';
import type { ToolContext } from '../tool-context.ts';
import type { Need, ToolDefinition } from '../tool-definition.ts';

const kinds = ['text', 'gone', 'window', 'url', 'file', 'process', 'reply'] as const;
const defaultMs = 15_000;

export interface WaitFor {
  /** Absent for a plain pause. The value of "reply" is a chat's id, or empty for the chats that the step writes to. */
  condition?: { kind: (typeof kinds)[number]; value: string };
  timeoutMs: number;
}

export const waitForSchema: JsonSchema = {
  type: 'object',
  description:
    'Waits in this same call, after the step, instead of a wait call, a sleep or polling; the answer says whether it came and after how long. One of: text / gone (shows on / leaves this screen or page), window (a PC window title; on a phone the app in front), url (part of the page address, * pattern), file (full path appears or changes), process (name or pid ends), reply (true: someone answers in the chat written to; or a chat id). None: just timeoutMs (default 15000).',
  properties: {
    ...Object.fromEntries(kinds.map((kind) => [kind, { type: 'string' }])),
    reply: { type: ['boolean', 'string'] },
    timeoutMs: { type: 'integer', minimum: 100, maximum: 120_000 },
  },
  additionalProperties: false,
};

/** Refuses a wait that cannot work, before the step has run. */
export function readWaitFor(
  given: unknown,
  { name, waitFor: surface }: ToolDefinition,
  args: JsonObject,
  context: ToolContext,
  isElsewhere = false,
): WaitFor | undefined {
  if (!isPlainObject(given)) return undefined;
  if (name === 'browser.open' && args.where === 'chrome') {
    throwBadRequest("The person's own Chrome is read on the screen: waitFor.window, or computer.wait.");
  }
  const timeoutMs = Number(given.timeoutMs ?? defaultMs);
  const named = kinds.filter((kind) => given[kind] !== undefined && given[kind] !== false);
  const [kind] = named;
  if (!kind) return { timeoutMs };
  if (named.length > 1) throwBadRequest(`waitFor takes one condition, not ${named.join(' and ')}.`);

  const value = trimmed(given[kind]);
  if (!value && given[kind] !== true) throwBadRequest(`waitFor.${kind} is empty.`);
  // A PC with another system writes its paths otherwise, and judges them itself.
  const isWhole = isAbsolute(value) || (isElsewhere && win32.isAbsolute(value));
  if (kind === 'file' && !isWhole) throwBadRequest('waitFor.file needs a full path.');
  if (kind === 'url' && surface !== 'page') throwBadRequest('Nothing ran. waitFor.url works only on browser steps.');
  if ((kind === 'text' || kind === 'gone') && (surface === 'no surface' || surface === 'chats')) {
    throwBadRequest(`Nothing ran. waitFor.${kind} needs a screen or page.`);
  }
  const asksThere = kind === 'reply' && (value || surface !== 'chats');
  return { condition: { kind, value: asksThere ? requireToolChat(context, value) : value }, timeoutMs };
}

/** Waiting for something is a way of looking at it. */
export function waitForNeeds(wait: WaitFor | undefined, { needs, waitFor: surface }: ToolDefinition): Need[] {
  const { kind, value } = wait?.condition ?? {};
  if (kind === 'file') return [{ capability: 'read', path: value }];
  const onScreen =
    kind === 'window' ? surface !== 'phone' : (kind === 'text' || kind === 'gone') && surface === 'screen';
  return onScreen && needs.gate !== 'computer' ? [{ capability: 'computer' }] : [];
}
