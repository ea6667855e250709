import type { Effort } from '../../../../common/models/effort-levels.ts';
import { accountHeaders } from '../../../models/http/account-headers.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { inputParts } from '../../shared/input-parts.ts';
import type { ApiConnection } from '../api-connection.ts';
import type { ApiConversation } from '../api-conversation.ts';
import { ApiEngine } from '../api-engine.ts';
import { loadPart, openingParts } from '../opening-parts.ts';
import { anthropicThinking } from './anthropic-models.ts';
import { MessagesConversation } from './messages-conversation.ts';

export class AnthropicEngine extends ApiEngine {
  readonly id = 'anthropic';
  protected override readonly modelsPath = '/models?limit=1000';

  protected async startConversation(request: EngineRequest, connection: ApiConnection): Promise<ApiConversation> {
    const parts = openingParts(request, inputParts(request.input, { audio: false }));
    return new MessagesConversation(request, connection, await Promise.all(parts.map(loadPart)));
  }

  protected override authHeaders(key: string | undefined): Record<string, string> {
    return { 'anthropic-version': '2023-06-01', ...accountHeaders(key, 'x-api-key') };
  }

  protected override effortsFor(model: string): Effort[] {
    return anthropicThinking(model).efforts;
  }
}
