import type { Effort } from '../../../../common/models/effort-levels.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { inputParts } from '../../shared/input-parts.ts';
import type { ApiConnection } from '../api-connection.ts';
import type { ApiConversation } from '../api-conversation.ts';
import { ApiEngine } from '../api-engine.ts';
import { loadPart, openingParts } from '../opening-parts.ts';
import { openAiEfforts } from './openai-models.ts';
import { ResponsesConversation } from './responses-conversation.ts';

export class OpenAiEngine extends ApiEngine {
  readonly id = 'openai';

  protected async startConversation(request: EngineRequest, connection: ApiConnection): Promise<ApiConversation> {
    const parts = openingParts(request, inputParts(request.input, { audio: false }));
    return new ResponsesConversation(request, connection, await Promise.all(parts.map(loadPart)));
  }

  protected override effortsFor(model: string): Effort[] {
    return openAiEfforts(model);
  }
}
