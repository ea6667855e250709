import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { thoughtSignature } from '../wires/messages.ts';
import { someSchema } from './chat-body.ts';
import { rule, type Service } from './service.ts';

const imageTypes = ['image/jpeg', 'image/png', 'image/gif', 'image/webp'];
const refusedKeywords = ['minimum', 'maximum', 'minLength', 'maxLength', 'maxItems', 'multipleOf'];

export const anthropic: Service = {
  wire: 'messages',
  models: ['claude-opus-4-7', 'claude-sonnet-4-5', 'claude-sonnet-5-5'],
  rules: [
    rule(400, 'messages: text content blocks must be non-empty', ({ body }) =>
      blocksOf(body).some(({ type, text }) => type === 'text' && !asText(text).trim()),
    ),
    rule(400, 'messages: `tool_result` blocks must come first in their message.', ({ body }) =>
      asObjects(body.messages).some(({ content }) => {
        const isResult = asObjects(content).map(({ type }) => type === 'tool_result');
        return (
          isResult.lastIndexOf(true) > 0 &&
          isResult.indexOf(false) >= 0 &&
          isResult.indexOf(false) < isResult.lastIndexOf(true)
        );
      }),
    ),
    rule(400, 'messages: Invalid `signature` in `thinking` block', ({ body }) =>
      blocksOf(body).some(({ type, signature }) => type === 'thinking' && signature !== thoughtSignature),
    ),
    rule(400, 'messages: Expected `thinking` or `redacted_thinking`, but found `tool_use`.', ({ body }) => {
      const last = asObjects(body.messages).findLast(({ role }) => role === 'assistant');
      const [first] = asObjects(last?.content);
      return asObject(body.thinking).type === 'enabled' && first?.type === 'tool_use';
    }),
    rule(
      400,
      'max_tokens: exceeds the maximum allowed number of output tokens for this model.',
      ({ body, model }) => Number(body.max_tokens) > (versionOf(model) >= 4.6 ? 128_000 : 64_000),
    ),
    rule(
      400,
      '`temperature` is not supported by this model.',
      ({ body, model }) => versionOf(model) >= 4.7 && ['temperature', 'top_p', 'top_k'].some((field) => field in body),
    ),
    rule(
      400,
      '`thinking.type: disabled` and a forced `tool_choice` are not supported by this model.',
      ({ body, model }) => {
        const forced = ['any', 'tool'].includes(asText(asObject(body.tool_choice).type));
        return versionOf(model) >= 5.5 && (forced || asObject(body.thinking).type === 'disabled');
      },
    ),
    rule(
      400,
      'This model does not support assistant message prefill. The conversation must end with a user message.',
      ({ body }) => asObjects(body.messages).at(-1)?.role === 'assistant',
    ),
    rule(
      400,
      "output_config.format.schema: For 'number' type, properties maximum, minimum are not supported",
      ({ body }) => someSchema(asObject(asObject(body.output_config).format).schema, hasRefusedKeyword),
    ),
    rule(
      400,
      "output_config.format.schema: For 'object' type, 'additionalProperties' must be explicitly set to false",
      ({ body }) =>
        someSchema(
          asObject(asObject(body.output_config).format).schema,
          (schema) => schema.type === 'object' && schema.additionalProperties !== false,
        ),
    ),
    rule(
      400,
      'A maximum of 4 blocks with cache_control may be provided.',
      ({ body }) => JSON.stringify(body).split('"cache_control"').length > 5,
    ),
    rule(
      400,
      'messages: image.source.base64.media_type: Input should be image/jpeg, image/png, image/gif or image/webp',
      ({ body }) =>
        blocksOf(body).some(
          ({ type, source }) => type === 'image' && !imageTypes.includes(asText(asObject(source).media_type)),
        ),
    ),
  ],
  noModel: (model) => ({ status: 404, message: `model: ${model}` }),
  troubles: {
    monthlyCap: {
      status: 400,
      message: 'You have reached your specified API usage limits. You will regain access on 2036-04-01 at 00:00 UTC.',
    },
    noCredit: { status: 400, message: 'Your credit balance is too low to access the Anthropic API.' },
    overloaded: { status: 529, message: 'Overloaded' },
  },
};

/** Of "claude-opus-4-7": 4.7. */
function versionOf(model: string): number {
  const [, major, minor = '0'] = /^claude-[a-z]+-(\d)(?:-(\d{1,2})(?!\d))?/.exec(model) ?? [];
  return Number(`${major}.${minor}`);
}

function blocksOf({ messages }: JsonObject): JsonObject[] {
  const blocks = asObjects(messages).flatMap(({ content }) => asObjects(content));
  return [...blocks, ...blocks.flatMap(({ content }) => asObjects(content))];
}

function hasRefusedKeyword(schema: JsonObject): boolean {
  const { minItems } = schema;
  return (
    refusedKeywords.some((keyword) => typeof schema[keyword] === 'number') ||
    (typeof minItems === 'number' && minItems > 1)
  );
}
