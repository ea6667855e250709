import { asObject, type JsonObject } from '../../../common/json.ts';
import { answerFormat, answersWithCalls, saysJson } from './chat-body.ts';
import { chatRules } from './chat-rules.ts';
import { rule, type Service } from './service.ts';

const effort = { supported_levels: ['low', 'high', 'max'], default_level: 'high' };

export const deepseek: Service = {
  wire: 'chat',
  models: [
    { id: 'deepseek-v4-pro', effort },
    { id: 'deepseek-flash', effort },
  ],
  rules: [
    ...chatRules,
    rule(
      400,
      'The `reasoning_content` in the thinking mode must be passed back to the API.',
      ({ body }) => thinksUnlessOff(body) && answersWithCalls(body).some(lacksThoughts),
    ),
    rule(400, 'This response_format type is unavailable now', ({ body }) => answerFormat(body) === 'json_schema'),
    rule(
      400,
      "Prompt must contain the word 'json' in some form to use 'response_format' of type 'json_object'.",
      ({ body }) => answerFormat(body) === 'json_object' && !saysJson(body),
    ),
  ],
  noModel: () => ({ status: 400, message: 'Model Not Exist' }),
  troubles: {
    noCredit: { status: 402, message: 'Insufficient Balance' },
    badParameter: { status: 422, message: 'Invalid parameters.' },
    overloaded: { status: 503, message: 'Server overloaded' },
    outOfResources: ['Half an', { raw: finished('insufficient_system_resource') }, { cut: 'end' }],
  },
  manner: { thinks: thinksUnlessOff },
};

export function thinksUnlessOff({ thinking }: JsonObject): boolean {
  return asObject(thinking).type !== 'disabled';
}

/** An empty thought counts. */
export function lacksThoughts({ reasoning_content }: JsonObject): boolean {
  return typeof reasoning_content !== 'string';
}

export function finished(finish_reason: string): string {
  return `data: ${JSON.stringify({ choices: [{ index: 0, delta: {}, finish_reason }] })}\n\ndata: [DONE]\n\n`;
}
