import { asObject, asText, type JsonObject } from '../../common/json.ts';
import type { HttpRequest } from './model-request.ts';

/** A name, or a whole entry of the listing. */
export type ServedModel = string | ({ id: string } & JsonObject);

/** The models that the server has, as the providers' listings and Ollama's own endpoints show them. */
export class ModelShelf {
  /** The models made through Ollama's `/api/create`, with their context sizes. */
  readonly created = new Map<string, number>();

  constructor(
    public models: ServedModel[],
    private readonly contextTokens: number,
  ) {}

  /** Nothing for a path that is none of these. */
  answer({ path, body }: HttpRequest): JsonObject | undefined {
    const entries = [...this.models, ...this.created.keys()].map((id) => (typeof id === 'string' ? { id } : id));
    if (path.endsWith('/models')) {
      const data = entries.map((entry) => ({ object: 'model', type: 'model', created: 1, owned_by: 'fake', ...entry }));
      return { object: 'list', data, has_more: false };
    }
    if (path.endsWith('/key')) return { data: { label: 'fake', usage: 0, limit: null, is_free_tier: false } };
    if (path === '/api/version') return { version: '0.12.0' };
    if (path === '/api/tags')
      return { models: entries.map((entry) => ({ ...entry, name: entry.id, model: entry.id, size: 1 })) };
    if (path === '/api/show' && entries.some(({ id }) => id === body.model)) {
      const info = { 'general.architecture': 'llama', 'llama.context_length': this.contextTokens };
      return { model_info: info, capabilities: ['completion', 'tools'] };
    }
    if (path === '/api/create') {
      this.created.set(asText(body.model), Number(asObject(body.parameters).num_ctx));
      return { status: 'success' };
    }
    return undefined;
  }
}
