import type { JsonObject } from '../../../common/json.ts';
import { asObjects, tryParseJson, wellFormedJson } from '../../../common/json.ts';
import type { ProcessLease } from '../../../machine/processes/process-lease.ts';

export function userLine(content: JsonObject[], uuid?: string): JsonObject {
  return { type: 'user', uuid, message: { role: 'user', content } };
}

export function controlRequest(id: string, request: JsonObject): JsonObject {
  return { type: 'control_request', request_id: id, request };
}

export const initRequest = controlRequest('init', { subtype: 'initialize' });

/** Without `cancel_queued`, the lines that still wait would be run after it. */
export const interruptRequest = controlRequest('interrupt', { subtype: 'interrupt', cancel_queued: true });

export function jsonLines(lines: readonly JsonObject[]): string {
  return lines.map((line) => `${wellFormedJson(line)}\n`).join('');
}

/** The objects in a whole output or file. A cut line is passed over. */
export function objectsIn(text: string): JsonObject[] {
  return asObjects(text.split('\n').map(tryParseJson));
}

/** False when the process no longer reads. */
export function writeLine({ child }: ProcessLease, line: JsonObject): boolean {
  if (!child.stdin?.writable) return false;
  child.stdin.write(jsonLines([line]));
  return true;
}

/** Claude Code would take a text that begins with a slash for one of its commands, and answer it itself. */
export function textBlock(text: string): JsonObject {
  return { type: 'text', text: /^\s*\//.test(text) ? `\u2060${text}` : text };
}
