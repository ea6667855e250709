import { asObjects } from '../../../common/json.ts';
import { tokensOf } from '../model-request.ts';
import { answerFormat, answerSchema, someSchema, withDelta } from './chat-body.ts';
import { chatRules, noForeignFields, noStreamOptions } from './chat-rules.ts';
import { noModel, rule, type Service } from './service.ts';

const reasons = /gpt-oss|qwen3/;
const takesSchema = /gpt-oss|llama-4|kimi/;
const tooLarge =
  'Request too large for model `openai/gpt-oss-120b` in organization `org_1` service tier `on_demand` on tokens per minute (TPM): Limit 8000, Requested 21000, please reduce your message size and try again.';

export const groq = {
  wire: 'chat',
  models: ['openai/gpt-oss-120b', 'llama-3.3-70b-versatile'],
  rules: [
    ...chatRules,
    noStreamOptions,
    noForeignFields("property 'reasoning_content' is unsupported", 400, ['reasoning']),
    rule(
      400,
      '`reasoning_effort` is not supported with this model',
      ({ body, model }) =>
        ['reasoning_effort', 'reasoning_format', 'include_reasoning'].some((field) => field in body) &&
        !reasons.test(model),
    ),
    rule(400, "'tools': maximum number of items is 128", ({ body }) => asObjects(body.tools).length > 128),
    rule(
      400,
      'This model does not support response format `json_schema`.',
      ({ body, model }) => answerFormat(body) === 'json_schema' && !takesSchema.test(model),
    ),
    rule(400, 'response_format.json_schema: minItems is not supported', ({ body }) =>
      someSchema(answerSchema(body), (schema) =>
        ['minItems', 'maxItems'].some((word) => typeof schema[word] === 'number'),
      ),
    ),
  ],
  noModel,
  troubles: {
    badCall: {
      status: 400,
      body: {
        error: {
          message: "Failed to call a function. Please adjust your prompt. See 'failed_generation' for more details.",
          type: 'invalid_request_error',
          code: 'tool_use_failed',
          failed_generation: '<function=files__list{"path"</function>',
        },
      },
    },
  },
  manner: {
    countsUnasked: true,
    dress: ({ usage, ...event }) =>
      usage
        ? { ...event, x_groq: { usage } }
        : withDelta(event, ({ reasoning_content: reasoning, ...delta }) =>
            reasoning ? { ...delta, reasoning } : delta,
          ),
  },
} satisfies Service;

/** On the free plan, where a request that is larger than a minute's tokens never passes. */
export const groqFree: Service = {
  ...groq,
  rules: [rule(413, tooLarge, ({ raw }) => tokensOf(raw) > 8000, { code: 'rate_limit_exceeded' }), ...groq.rules],
};
