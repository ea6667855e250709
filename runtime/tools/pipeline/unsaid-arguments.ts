import type { JsonObject } from '../../../common/json.ts';
import { maxRequestSummary } from '../../../common/records/security-request.ts';
import { secretIdOf } from '../../../common/secrets/secret-handles.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { givenText } from '../given-text.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import { withoutHidden } from './hidden-arguments.ts';

/** The arguments of a step for the person who is asked first, unless its summary already says every text in them. */
export function unsaidArguments(tool: ToolDefinition, args: JsonObject, summary: string): string {
  const isSaid = summary.length <= maxRequestSummary && Object.values(args).every((value) => says(summary, value));
  return isSaid ? '' : givenText(inPlainNames(withoutHidden(args, tool, whereItLeads)));
}

/** "chatId" is "chat" to a person, who reads its title there, and "seq" the message that has this number. */
function inPlainNames(args: JsonObject): JsonObject {
  const plain = new Map<string, unknown>();
  for (const [name, value] of Object.entries(args)) {
    const isNumber = name === 'seq';
    const words = isNumber
      ? 'message'
      : name
          .replace(/(?<=\w)Id(?=s?$)/, '')
          .replace(/[A-Z]/g, ' $&')
          .toLowerCase();
    const isTaken = plain.has(words) || Object.hasOwn(args, words);
    plain.set(isTaken ? name : words, isNumber && !isTaken ? `#${value}` : value);
  }
  return Object.fromEntries(plain);
}

function says(summary: string, value: unknown): boolean {
  if (typeof value === 'string') return summary.includes(value);
  if (Array.isArray(value)) return value.every((member) => says(summary, member));
  return typeof value !== 'object' || value === null;
}

/** An address may be a secret itself, but not whose server it asks; nor is a handle the secret. */
function whereItLeads(value: unknown): string {
  const text = typeof value === 'string' ? value.trim() : '';
  if (secretIdOf(text)) return text;
  const url = tryParseUrl(text);
  return url?.host ? `${url.protocol}//${url.host}/[hidden]` : '[hidden]';
}
