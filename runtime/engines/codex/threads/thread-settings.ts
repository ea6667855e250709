import { attempt } from '../../../../common/attempt.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { resolveRealPath } from '../../../../machine/files/real-path.ts';
import type { SystemPrompt, ToolSpec } from '../../contract/engine-request.ts';
import { wireToolName } from '../../shared/tool-calls.ts';

export interface ThreadSettings extends JsonObject {
  config: JsonObject;
}

/** What every request that opens a thread carries. Each turn then sends its own approval policy. */
export function threadSettings(
  { model, cwd, system }: { model?: string; cwd: string; system?: SystemPrompt },
  config: JsonObject = {},
): ThreadSettings {
  // A trusted folder's own `.codex/config.toml` could start programs, and agents write into that folder.
  const folders = [cwd, attempt(() => resolveRealPath(cwd)) ?? cwd];
  const projects = Object.fromEntries(folders.map((folder) => [folder, { trust_level: 'untrusted' }]));
  return { model, cwd, baseInstructions: system?.stable, approvalPolicy: 'never', config: { ...config, projects } };
}

export function dynamicTools(tools: readonly ToolSpec[]): JsonObject[] {
  return tools.map(({ name, description, inputSchema }) => {
    return { type: 'function', name: wireToolName(name), description, inputSchema };
  });
}
