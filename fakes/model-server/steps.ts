import type { JsonObject } from '../../common/json.ts';
import type { ModelRequest } from './model-request.ts';

export interface Usage {
  /** All input tokens, the cached ones among them. */
  input: number;
  output: number;
  cached?: number;
  /** Sent only over chat completions, where OpenRouter names it. */
  costUsd?: number;
}

export type StopReason = 'length' | 'refusal' | 'pause';
export type StreamError = 'rate_limit' | 'overloaded' | 'server';

export interface Overflow {
  held: number;
  needed: number;
  /** In the words of that local server; else in those of the wire's provider. */
  as?: 'llamacpp' | 'lmstudio' | 'vllm';
}

/** An answer in place of the model's. After anything was streamed, the status is too late and the stream is cut. */
export type Refusal =
  | { status: number; message?: string; code?: string; body?: unknown; headers?: Record<string, string> }
  | { overflow: Overflow }
  | { redirect: string };

export interface Pace {
  pieceLength?: number;
  paceMs?: number;
  pause?: { after: string; wait: Promise<unknown> };
}

/** One thing that the model does, whichever wire carries it. A string is a text. */
export type Step =
  | string
  // It pauses once it has said the words `after`.
  | ({ text: string } & Pace)
  | { reasoning: string }
  // `tool` may be the runtime's name, such as "chat.list". `args` as a string is sent as it is: broken, if you like.
  | { tool: string; args?: JsonObject | string; id?: string; namespace?: string }
  // A call of a tool that takes free text, such as a script or a patch. Only the Responses API has these.
  | { custom: string; input: string; namespace?: string }
  // Without it, four characters count as a token.
  | { usage: Usage }
  | { stop: StopReason }
  | { streamError: StreamError }
  // Ends the stream early: "reset" drops the connection, "end" closes it in good order.
  | { cut: 'reset' | 'end' }
  // Says no more until the client gives up.
  | { hang: true }
  | { wait: Promise<unknown> }
  // Written into the stream as it is.
  | { raw: string }
  | Refusal;

export type Reply = Step | Step[];

/** Nothing leaves the request to the server's own answer, an echo. */
export type Responder = (request: ModelRequest) => Reply | undefined | Promise<Reply | undefined>;

/** A step that holds the answer until the test calls `open`. */
export function gate(): { wait: Promise<void>; open(): void } {
  let open = () => {};
  const wait = new Promise<void>((resolve) => (open = resolve));
  return { wait, open };
}
