import type { JsonObject } from '../../../common/json.ts';
import { answersWithCalls, someSchema, toolSchemas } from './chat-body.ts';
import { chatRules } from './chat-rules.ts';
import { lacksThoughts, thinksUnlessOff } from './deepseek.ts';
import { rule, type Service } from './service.ts';

export const kimi: Service = {
  wire: 'chat',
  models: ['kimi-k2.6', 'kimi-k2.7', 'kimi-k3'],
  rules: [
    ...chatRules,
    rule(
      400,
      'thinking is enabled but reasoning_content is missing in assistant tool call message at index 2',
      ({ body }) => thinksUnlessOff(body) && answersWithCalls(body).some(lacksThoughts),
    ),
    rule(
      400,
      'invalid temperature: only 1 is allowed for this model',
      ({ body }) => 'temperature' in body && body.temperature !== 1,
    ),
    rule(
      400,
      'thinking and reasoning_effort cannot be used together',
      ({ body }) => 'thinking' in body && 'reasoning_effort' in body,
    ),
    rule(
      400,
      'thinking is not supported by this model',
      ({ body, model }) => 'thinking' in body && model === 'kimi-k3',
    ),
    rule(
      400,
      'thinking cannot be disabled for this model',
      ({ body, model }) => model === 'kimi-k2.7' && !thinksUnlessOff(body),
    ),
    rule(400, 'tools.function.parameters is not a valid moonshot flavored json schema', ({ body }) =>
      toolSchemas(body).some(
        (schema) => schema.type !== 'object' || someSchema(schema, (one) => 'anyOf' in one && 'type' in one),
      ),
    ),
  ],
  noModel: (model) => ({ status: 404, message: `Not found the model ${model} or Permission denied` }),
  manner: { thinks: thinksUnlessOff, dress: usageInChoice },
};

function usageInChoice({ usage, ...event }: JsonObject): JsonObject {
  return usage ? { ...event, choices: [{ index: 0, delta: {}, finish_reason: null, usage }] } : event;
}
