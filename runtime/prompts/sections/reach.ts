import { attempt } from '../../../common/attempt.ts';
import { codexSearchMode } from '../../engines/codex/threads/search-mode.ts';
import type { EngineCaps, EngineId } from '../../engines/contract/engine.ts';
import type { ToolSpec } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import type { StableRequest } from './prompt.ts';

/** What an agent can work with in a turn. A line of the prompt names a tool only when it stands here. */
export interface Reach {
  specs: readonly ToolSpec[];
  tools: ReadonlySet<string>;
  caps: EngineCaps;
  /** The name of the web search that the engine brings itself. */
  ownSearch?: string;
}

const ownSearches: Record<EngineId, string | undefined> = {
  codex: 'web_search',
  claude: 'WebSearch',
  acp: undefined,
  openai: undefined,
  anthropic: undefined,
  compatible: undefined,
  fake: undefined,
};

export function reachOf({ tools, engines, security }: Services, { agent, mode, route }: StableRequest): Reach {
  const specs = attempt(() => tools.specsFor(agent, mode.key)) ?? [];
  const isSearchOff = route.engine === 'codex' && codexSearchMode(security.current()) === 'disabled';
  return {
    specs,
    tools: new Set(specs.map(({ name }) => name)),
    caps: attempt(() => engines.get(route.engine).caps) ?? { mcp: true, ownTools: 'asks' },
    ownSearch: isSearchOff ? undefined : ownSearches[route.engine],
  };
}
