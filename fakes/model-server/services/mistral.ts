import { asObjects, asText } from '../../../common/json.ts';
import { callsOf, withDelta } from './chat-body.ts';
import { chatRules, noForeignFields, noStreamOptions } from './chat-rules.ts';
import { finished } from './deepseek.ts';
import { rule, type Service } from './service.ts';

const callId = /^[a-zA-Z0-9]{9}$/;
const badId = 'Tool call id was call_1 but must be a-z, A-Z, 0-9, with a length of 9.';
const badRole = "Unexpected role 'user' after role 'tool'";
const errorBody = (status: number, message: string, code?: string) => ({
  object: 'error',
  message,
  type: status === 400 ? 'invalid_request_message_order' : 'error',
  param: null,
  code: code ?? null,
});

export const mistral: Service = {
  wire: 'chat',
  models: ['mistral-large-latest', 'magistral-medium-latest'],
  rules: [
    ...chatRules,
    noStreamOptions,
    noForeignFields('Extra inputs are not permitted', 422),
    rule(400, badId, ({ body }) =>
      asObjects(body.messages).some(
        (message) =>
          callsOf(message).some(({ id }) => !callId.test(asText(id))) ||
          (message.role === 'tool' && !callId.test(asText(message.tool_call_id))),
      ),
    ),
    rule(
      400,
      badRole,
      ({ body }) =>
        asObjects(body.messages).some(({ role }, at, all) => role === 'user' && all[at - 1]?.role === 'tool'),
      { code: '3230' },
    ),
  ],
  noModel: (model) => ({ status: 400, message: `Invalid model: ${model}`, code: '1500' }),
  troubles: { cutOff: ['Half an answer', { raw: finished('model_length') }, { cut: 'end' }] },
  errorBody,
  manner: {
    countsUnasked: true,
    callId: (count) => count.replace('_', 'x').padStart(9, '0'),
    thinks: ({ model }) => asText(model).startsWith('magistral'),
    // Its thinking models write their content as a list of parts.
    dress: (event, { model }) =>
      withDelta(event, ({ reasoning_content: thought, ...delta }) => {
        if (thought) return { ...delta, content: [{ type: 'thinking', thinking: [{ type: 'text', text: thought }] }] };
        const isPart = delta.content && asText(model).startsWith('magistral');
        return isPart ? { ...delta, content: [{ type: 'text', text: delta.content }] } : delta;
      }),
  },
};
