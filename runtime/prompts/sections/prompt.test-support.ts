import type { Services } from '../../services.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolDefinition } from '../../tools/tool-definition.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { TurnReader } from '../../turns/reader/turn-reader.ts';
import type { PromptRequest } from './prompt.ts';

/** A request for the main turn of an agent on an HTTP engine. */
export function promptRequest(services: Services, agentId: string, more: Partial<PromptRequest> = {}): PromptRequest {
  const agent = services.agents.require(agentId);
  const route = { engine: 'compatible', modelId: '', effort: 'medium' } as const;
  return {
    agent,
    mode: services.modes.get(agent.mode),
    route,
    thread: 'main',
    reader: new TurnReader(services, agent.id, undefined),
    ...more,
  };
}

export function stableTexts(services: Services, request: PromptRequest): Record<string, string> {
  return Object.fromEntries(services.prompts.prompt(request).stableSections.map(({ name, text }) => [name, text]));
}

/** A tool that does nothing, for what its name alone changes. */
export function idleTool(name: string): ToolDefinition {
  const describe = () => reversibleEffect(name);
  return defineTool({
    name,
    description: 'Does nothing.',
    fields: {},
    category: 'read',
    does: 'reads',
    shows: 'inside',
    needs: {},
    describe,
    run: () => '',
  });
}
