// The hosted services with few rules of their own.
import { answerFormat, saysJson } from './chat-body.ts';
import { chatRules } from './chat-rules.ts';
import { noModel, rule, type Service } from './service.ts';

const noSampling = ['presence_penalty', 'frequency_penalty', 'stop'];
const xaiSpent =
  'Your team has used all available credits or reached its monthly spending limit. To continue, add credits at https://console.x.ai.';

export const xai: Service = {
  wire: 'chat',
  models: ['grok-4', 'grok-4-fast'],
  rules: [
    ...chatRules,
    rule(400, 'Argument not supported on this model: presencePenalty', ({ body }) =>
      noSampling.some((field) => field in body),
    ),
    rule(400, 'Argument not supported on this model: reasoningEffort', ({ body }) => 'reasoning_effort' in body),
  ],
  noModel: (model) => ({
    status: 404,
    message: `The model ${model} does not exist or your team does not have access to it.`,
  }),
  badKey: {
    status: 400,
    message: 'Incorrect API key provided: xa***. You can obtain an API key from https://console.x.ai.',
  },
  troubles: { noCredit: { status: 429, message: xaiSpent }, spendingLimit: { status: 403, message: xaiSpent } },
  errorBody: (status, error) => ({
    code: status === 400 ? 'Client specified an invalid argument' : 'Some resource has been exhausted',
    error,
  }),
};

const noSchema = /^qwen-|^qwen3(?!\.[7-9])/;

export const qwen: Service = {
  wire: 'chat',
  models: ['qwen3.7-plus', 'qwen-plus', 'qwen3-235b-a22b-thinking'],
  rules: [
    ...chatRules,
    rule(
      400,
      "'response_format.type' json_schema is not supported by this model.",
      ({ body, model }) => answerFormat(body) === 'json_schema' && noSchema.test(model),
    ),
    rule(
      400,
      'Json mode response is not supported when enable_thinking is true',
      ({ body, model }) => answerFormat(body) === 'json_object' && model.endsWith('-thinking'),
    ),
    rule(
      400,
      "'messages' must contain the word 'json' in some form, to use 'response_format' of type 'json_object'.",
      ({ body }) => answerFormat(body) === 'json_object' && !saysJson(body),
    ),
  ],
  noModel,
  troubles: {
    noCredit: {
      status: 400,
      message: 'Access denied, please make sure your account is in good standing.',
      code: 'Arrearage',
    },
  },
};

export const deepinfra: Service = {
  wire: 'chat',
  models: ['meta-llama/Llama-4-Maverick-17B'],
  rules: chatRules,
  noModel,
};
