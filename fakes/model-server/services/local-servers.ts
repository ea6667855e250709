import { asObjects, type JsonObject } from '../../../common/json.ts';
import { answerFormat, callsOf, withDelta } from './chat-body.ts';
import { chatRules } from './chat-rules.ts';
import { type Rule, rule, type Service } from './service.ts';

const alternate =
  'Jinja Exception: After the optional system message, conversation roles must alternate user/assistant/user/assistant/...';

/** The template of Mistral's and Gemma's models. Calls and results do not count. */
const oneAfterAnother: Rule = rule(500, alternate, ({ body }) => {
  const [first, ...rest] = asObjects(body.messages);
  const spoken = (first?.role === 'system' ? rest : [first, ...rest]).filter(
    (message = {}) => message.role !== 'tool' && callsOf(message).length === 0,
  );
  return spoken.some((message, at) => message?.role !== (at % 2 === 0 ? 'user' : 'assistant'));
});

const local = { wire: 'chat', rules: [...chatRules, oneAfterAnother] } as const satisfies Partial<Service>;

export const ollama: Service = {
  ...local,
  models: ['mistral-small3.2:24b'],
  noModel: (model) => ({ status: 404, message: `model '${model}' not found` }),
  troubles: {
    noMemory: {
      status: 500,
      message: 'model requires more system memory (9.8 GiB) than is available (5.2 GiB)',
    },
  },
};

export const llamacpp: Service = {
  ...local,
  models: ['devstral-small-2507'],
  noModel: () => ({ status: 400, message: 'model not found' }),
  troubles: { loading: { status: 503, message: 'Loading model' } },
};

export const lmstudio: Service = {
  ...local,
  models: ['gemma-3-27b-it', 'qwen3-8b-thinking'],
  rules: [
    ...local.rules,
    rule(
      400,
      "'response_format.type' must be 'json_schema' or 'text'",
      ({ body }) => answerFormat(body) === 'json_object',
    ),
  ],
  noModel: (model) => ({ status: 404, message: `Model "${model}" not found` }),
  troubles: {
    notLoaded: {
      status: 404,
      message: 'No models loaded. Please load a model in the developer page or use the `lms load` command.',
      code: 'model_not_found',
    },
  },
  manner: {
    // A thinking model that is held to a schema writes its answer among its thoughts.
    dress: (event, body) =>
      answerFormat(body) === 'json_schema' && String(body.model).endsWith('-thinking')
        ? withDelta(event, contentAsThought)
        : event,
  },
};

export const vllm: Service = {
  wire: 'chat',
  models: ['meta-llama/Llama-3.3-70B-Instruct'],
  rules: chatRules,
  noModel: (model) => ({ status: 404, message: `The model \`${model}\` does not exist.` }),
};

/** Started without the flags that tools need. */
export const vllmWithoutTools: Service = {
  ...vllm,
  rules: [
    rule(
      400,
      '"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set',
      ({ body }) => asObjects(body.tools).length > 0,
    ),
    ...vllm.rules,
  ],
};

function contentAsThought({ content, ...delta }: JsonObject): JsonObject {
  return content ? { ...delta, reasoning_content: content } : delta;
}
