import { asObject, asObjects, asText } from '../../../common/json.ts';
import type { ModelRequest } from '../model-request.ts';
import { noModel, type Rule, rule, type Service } from './service.ts';

const upToMax = ['none', 'low', 'medium', 'high', 'xhigh', 'max'];

/** The efforts that a model takes. */
const effortsOf: [RegExp, string[]][] = [
  [/^gpt-5-chat/, []],
  [/^gpt-5\.2-chat/, ['medium']],
  [/^gpt-5\.1-codex/, ['low', 'medium', 'high']],
  [/^gpt-6-astra|^gpt-6\.1-sol/, upToMax.slice(1)],
  [/^gpt-5\.6|^gpt-6-sol|^gpt-6-luna|^gpt-6\.1-terra/, upToMax],
  [/^gpt-5(?!\.)/, ['low', 'medium', 'high']],
  [/^gpt-5\./, ['none', 'low', 'medium', 'high', 'xhigh']],
  [/^o\d/, ['low', 'medium', 'high']],
  [/./, []],
];

const unsupported = (message: string, param: string, code = 'unsupported_value') => ({
  code,
  body: { error: { message, type: 'invalid_request_error', param, code } },
});

const effortOf = ({ body }: ModelRequest) => asText(asObject(body.reasoning).effort);
const takenBy = ({ model }: ModelRequest) => effortsOf.find(([pattern]) => pattern.test(model))?.[1] ?? [];
const badEffort = 'Unsupported value for reasoning.effort with this model.';
const noReasoning = "Unsupported parameter: 'reasoning.effort' is not supported with this model.";
const noTemperature = "Unsupported parameter: 'temperature' is not supported with this model.";

export const openai: Service = {
  wire: 'responses',
  models: ['gpt-5.6-sol', 'gpt-5', 'gpt-5.1', 'gpt-5.1-codex', 'gpt-4.1'],
  rules: [
    rule(400, noReasoning, (request) => 'reasoning' in request.body && takenBy(request).length === 0, {
      ...unsupported(noReasoning, 'reasoning.effort', 'unsupported_parameter'),
    }),
    rule(
      400,
      badEffort,
      (request) => effortOf(request) !== '' && !takenBy(request).includes(effortOf(request)),
      unsupported(badEffort, 'reasoning.effort'),
    ),
    rule(
      400,
      noTemperature,
      (request) => {
        const reasons = takenBy(request).length > 0;
        const mayTake = /^gpt-5\.\d/.test(request.model) && effortOf(request) === 'none';
        return 'temperature' in request.body && reasons && !mayTake;
      },
      unsupported(noTemperature, 'temperature', 'unsupported_parameter'),
    ),
    rule(
      400,
      "Item 'fc_1' of type 'function_call' was provided without its required 'reasoning' item: 'rs_1'.",
      ({ body }) =>
        asObjects(body.input).some(
          ({ id, type }, at, items) => id && type !== 'reasoning' && items[at - 1]?.type !== 'reasoning',
        ),
    ),
    rule(400, 'The encrypted content of a reasoning item is missing.', ({ body }) =>
      asObjects(body.input).some(({ type, encrypted_content }) => type === 'reasoning' && !encrypted_content),
    ),
  ],
  noModel,
  troubles: {
    noCredit: { status: 429, message: 'You exceeded your current quota.', code: 'insufficient_quota' },
  },
};

const verifyFor = (what: string) =>
  `Your organization must be verified to ${what}. Please go to: https://platform.openai.com/settings/organization/general and click on Verify Organization.`;

const forVerified: Rule[] = [
  rule(
    400,
    verifyFor('generate reasoning summaries'),
    ({ body }) => 'summary' in asObject(body.reasoning),
    unsupported(verifyFor('generate reasoning summaries'), 'reasoning.summary'),
  ),
  rule(
    400,
    verifyFor('stream this model'),
    ({ body, model }) => body.stream === true && /^gpt-5(?!\.)|^o3/.test(model),
    unsupported(verifyFor('stream this model'), 'stream'),
  ),
];

/** With the key of an organisation that was never verified. */
export const openaiUnverified: Service = { ...openai, rules: [...forVerified, ...openai.rules] };
