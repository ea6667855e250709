import { asObject, asObjects, asText, type JsonObject, tryParseJson } from '../../../common/json.ts';
import { callsOf, currentTurn, withDelta } from './chat-body.ts';
import { chatRules } from './chat-rules.ts';
import { rule, type Service } from './service.ts';

/** Stands in for the signature of a call that Gemini did not make itself. */
export const foreignCall = 'skip_thought_signature_validator';

const unknownFields = ['reasoning', 'top_k', 'frequency_penalty', 'extra_body', 'thinking', 'usage', 'cache_control'];

/** Google's endpoint for chat completions. */
export const gemini: Service = {
  wire: 'chat',
  models: ['gemini-3-pro-preview', 'gemini-2.5-flash'],
  rules: [
    ...chatRules,
    rule(400, 'Invalid JSON payload received. Unknown name "reasoning": Cannot find field.', ({ body }) =>
      unknownFields.some((field) => field in body),
    ),
    rule(
      400,
      'Function call is missing a thought_signature in functionCall parts.',
      ({ body, model }) =>
        model.startsWith('gemini-3') && currentTurn(body).some((message) => hasCallWithoutSeal(message)),
    ),
  ],
  noModel: (model) => ({
    status: 404,
    message: `models/${model} is not found for API version v1main, or is not supported for generateContent.`,
  }),
  badKey: { status: 400, message: 'API key not valid. Please pass a valid API key.' },
  troubles: {
    perDay: {
      status: 429,
      message:
        'You exceeded your current quota: GenerateRequestsPerDayPerProjectPerModel-FreeTier. Please retry in 20s.',
    },
  },
  errorBody: (code, message) => [
    { error: { code, message, status: code === 429 ? 'RESOURCE_EXHAUSTED' : 'INVALID_ARGUMENT' } },
  ],
  manner: {
    wholeCalls: true,
    dress: (event) =>
      withDelta(event, (delta) => ({
        ...delta,
        ...(delta.tool_calls ? { tool_calls: callsOf(delta).map(signed) } : {}),
      })),
  },
};

/** The seal of a call, as if the model's thoughts were in it. */
export function sealOf(call: JsonObject): string {
  const { name, arguments: args } = asObject(call.function);
  return Buffer.from(`${name} ${JSON.stringify(tryParseJson(asText(args)))}`).toString('base64');
}

/** Of parallel calls only the first has a signature, and none has an index. */
function signed({ index, ...call }: JsonObject): JsonObject {
  return index === 0 ? { ...call, extra_content: { google: { thought_signature: sealOf(call) } } } : call;
}

function hasCallWithoutSeal(message: JsonObject): boolean {
  const [first] = asObjects(message.tool_calls);
  if (!first) return false;
  const seal = asObject(asObject(first.extra_content).google).thought_signature;
  return seal !== foreignCall && seal !== sealOf(first);
}
