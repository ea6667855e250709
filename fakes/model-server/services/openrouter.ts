import { asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { callsOf, currentTurn, withDelta } from './chat-body.ts';
import { chatRules } from './chat-rules.ts';
import { foreignCall, sealOf } from './gemini.ts';
import { rule, type Service } from './service.ts';

const isGemini = (model: unknown) => asText(model).startsWith('google/gemini-3');
const isClaude = (model: unknown) => asText(model).startsWith('anthropic/');
const efforts = (...levels: string[]) => ({ supported_efforts: levels, default_effort: levels[0] });

export const openrouter: Service = {
  wire: 'chat',
  models: [
    { id: 'google/gemini-3-pro-preview', reasoning: { ...efforts('low', 'high'), mandatory: true } },
    { id: 'anthropic/claude-sonnet-4.5', reasoning: efforts('none', 'low', 'medium', 'high') },
    { id: 'meta-llama/llama-4-maverick' },
  ],
  rules: [
    ...chatRules,
    rule(
      400,
      'Gemini models require OpenRouter reasoning details to be preserved in each request.',
      ({ body, model }) => isGemini(model) && currentTurn(body).some(lacksDetails),
    ),
  ],
  noModel: (model) => ({ status: 404, message: `No endpoints found for ${model}.` }),
  troubles: {
    noCredit: { status: 402, message: 'Insufficient credits. Add more using https://openrouter.ai/settings/credits' },
    spendingLimit: {
      status: 403,
      message: 'Key limit exceeded (total limit). Manage it using https://openrouter.ai/settings/keys',
    },
    moderation: { status: 403, message: 'Your chosen model requires moderation and your input was flagged.' },
    limitInStream: errorInStream(429, 'Rate limit exceeded upstream.'),
    downInStream: errorInStream(502, 'Provider disconnected.'),
    limitInBody: { status: 200, body: { error: { code: 429, message: 'Rate limit exceeded.' } } },
  },
  manner: {
    wholeCalls: true,
    opening: ': OPENROUTER PROCESSING\n\n',
    dress: (event, { model }) => withDelta(event, (delta) => openRouterDelta(delta, model)),
  },
};

function openRouterDelta({ reasoning_content: thought, ...delta }: JsonObject, model: unknown): JsonObject {
  const format = isGemini(model) ? 'google-gemini-v1' : 'anthropic-claude-v1';
  if (thought) {
    return {
      ...delta,
      reasoning: thought,
      reasoning_details: [{ type: 'reasoning.text', text: thought, format, index: 0 }],
    };
  }
  const [call] = callsOf(delta);
  if (!call) return delta;
  // Claude's calls without arguments come without a character of them.
  if (isClaude(model)) return JSON.parse(JSON.stringify(delta).replace('"arguments":"{}"', '"arguments":""'));
  const isSealed = isGemini(model) && call.index === 0 && call.id;
  const details = [{ type: 'reasoning.encrypted', data: sealOf(call), id: call.id, format, index: 0 }];
  return isSealed ? { ...delta, reasoning_details: details } : delta;
}

function lacksDetails(message: JsonObject): boolean {
  const [first] = callsOf(message);
  if (!first) return false;
  return !asObjects(message.reasoning_details).some(({ data }) => data === foreignCall || data === sealOf(first));
}

/** The model had begun, so the status was sent already. */
function errorInStream(code: number, message: string) {
  const choices = [{ index: 0, delta: { role: 'assistant', content: '' }, finish_reason: 'error' }];
  return [{ raw: `data: ${JSON.stringify({ error: { code, message }, choices })}\n\n` }, { cut: 'end' as const }];
}
