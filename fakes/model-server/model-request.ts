import type { IncomingHttpHeaders } from 'node:http';
import type { JsonObject } from '../../common/json.ts';

export const wireNames = ['messages', 'responses', 'chat'] as const;

export type WireName = (typeof wireNames)[number];

export interface HttpRequest {
  method: string;
  /** Without the query. */
  path: string;
  headers: IncomingHttpHeaders;
  key?: string;
  /** The body as it was sent. */
  raw: string;
  body: JsonObject;
  /** Settles when the answer is over or the client has hung up. */
  closed: Promise<void>;
}

/** One entry of a conversation, whichever wire carried it. Tool names are those on the wire, such as "chat__list". */
export type Entry =
  | { role: 'user' | 'assistant'; text: string }
  | { role: 'call'; id: string; name: string; args: unknown }
  | { role: 'result'; id: string; text: string; isError: boolean };

export interface Conversation {
  system: string;
  tools: string[];
  entries: Entry[];
}

/** A request for the model's answer. */
export interface ModelRequest extends HttpRequest, Conversation {
  /** Only Gemini CLI speaks "gemini"; no engine of the runtime does. */
  wire: WireName | 'gemini';
  model: string;
  /** All the user's texts. */
  input: string;
  /** What came since the model last spoke: the user's texts, and the results of its tool calls. */
  news: string;
  results: Extract<Entry, { role: 'result' }>[];
}

export function modelRequest(http: HttpRequest, wire: ModelRequest['wire'], conversation: Conversation): ModelRequest {
  const { entries } = conversation;
  const fresh = entries.slice(entries.findLastIndex(({ role }) => role === 'assistant' || role === 'call') + 1);
  return {
    ...http,
    ...conversation,
    wire,
    model: String(http.body.model ?? /([^/]+):/.exec(http.path)?.[1]),
    input: userText(entries),
    news: userText(fresh),
    results: fresh.filter((entry) => entry.role === 'result'),
  };
}

/** Providers refuse a conversation in which calls and results do not pair up. */
export function conversationFault({ entries, tools }: Conversation): string | undefined {
  const badName = tools.find((name) => !/^[\w-]{1,64}$/.test(name));
  if (badName !== undefined) return `Invalid tool name: ${badName}`;
  const open = new Set<string>();
  for (const entry of entries) {
    if (entry.role === 'call') open.add(entry.id);
    if (entry.role === 'result' && !open.delete(entry.id)) return `No tool call for the result ${entry.id}.`;
    if (entry.role === 'user' && open.size > 0) break;
  }
  return open.size > 0 ? `No result follows the tool call ${[...open].join(', ')}.` : undefined;
}

export function tokensOf(text: string): number {
  return Math.ceil(text.length / 4);
}

function userText(entries: Entry[]): string {
  return entries.flatMap((entry) => (entry.role === 'user' ? entry.text : [])).join('\n\n');
}
