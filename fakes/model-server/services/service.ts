import type { JsonObject } from '../../../common/json.ts';
import type { ModelRequest, WireName } from '../model-request.ts';
import type { ServedModel } from '../model-shelf.ts';
import type { Refusal, Reply } from '../steps.ts';

/** What a real service demands of a request, and how its answers differ from those of others on the same wire. */
export interface Service {
  wire: WireName;
  models: ServedModel[];
  /** The first broken one is answered. */
  rules: Rule[];
  /** What it may answer whatever was asked: no credit, a limit that hardly looks like one. */
  troubles?: Record<string, Reply>;
  /** The form of its errors. */
  errorBody?(status: number, message: string, code?: string): unknown;
  badKey?: Refusal;
  /** Of a model that it does not have, or not for this key. */
  noModel(model: string): Refusal;
  manner?: ChatManner;
}

export interface Rule {
  isBroken(request: ModelRequest): boolean;
  refusal: Refusal;
}

/** How a service writes chat completions. */
export interface ChatManner {
  /** It thinks before its answer to this request, even when nobody scripted a thought. */
  thinks?(body: JsonObject): boolean;
  callId?(count: string): string;
  /** Tool calls come in one piece. */
  wholeCalls?: boolean;
  /** Usage comes in each stream, and asking for it is refused. */
  countsUnasked?: boolean;
  /** Written before the first event. */
  opening?: string;
  /** Makes an event of the common form into its own. */
  dress?(event: JsonObject, body: JsonObject): JsonObject;
}

/** In OpenAI's words, which many took over. */
export function noModel(model: string): Refusal {
  const message = `The model \`${model}\` does not exist or you do not have access to it.`;
  return { status: 404, message, code: 'model_not_found' };
}

export function rule(
  status: number,
  message: string,
  isBroken: Rule['isBroken'],
  more: { code?: string; body?: unknown } = {},
): Rule {
  return { isBroken, refusal: { status, message, ...more } };
}
