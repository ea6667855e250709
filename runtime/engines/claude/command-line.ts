import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { EngineRequest } from '../contract/engine-request.ts';

export const mcpServerName = 'ostrel';
export const mcpToolPrefix = `mcp__${mcpServerName}__`;

/** No settings file is read: one in the working folder could allow steps that the gate never sees. */
export const printArgs = [
  '-p',
  '--setting-sources',
  '',
  '--disable-slash-commands',
  '--input-format',
  'stream-json',
  '--output-format',
  'stream-json',
  '--verbose',
];

export const noMcpArgs = ['--strict-mcp-config', '--mcp-config', '{"mcpServers":{}}'];

export const turnVariables = {
  // Else "@/any/file" in a message sends that file to the model, unasked.
  CLAUDE_CODE_DISABLE_ATTACHMENTS: '1',
  // An agent's instructions and memory are the runtime's.
  CLAUDE_CODE_DISABLE_CLAUDE_MDS: '1',
  CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1',
};

const longestCallMs = String(65 * minuteMs);

/** The runtime bounds its tools' time and output itself, and lists few enough to show them whole. */
export const toolTurnVariables = {
  MCP_TOOL_TIMEOUT: longestCallMs,
  CLAUDE_CODE_MCP_TOOL_IDLE_TIMEOUT: longestCallMs,
  MAX_MCP_OUTPUT_TOKENS: '100000',
  ENABLE_TOOL_SEARCH: 'false',
};

/**
 * Without sub-agents, schedules and questions: those are the runtime's. One that is added here needs its facts in
 * `claudeStepFacts`, a rule that makes it ask, and a row in `tests/peers/claude/gate.test.ts`.
 */
export function allowedNativeTools(platform = process.platform): string[] {
  const shells = platform === 'win32' ? ['Bash', 'PowerShell'] : ['Bash'];
  return [...shells, 'TaskStop', 'Read', 'Glob', 'Grep', 'Edit', 'Write', 'NotebookEdit', 'WebSearch', 'WebFetch'];
}

export function cliModelName(model: string): string {
  return model.replace(/-1m$/, '[1m]');
}

export function modelArgs({ model, effort }: Pick<EngineRequest, 'model' | 'effort'>, noEffort: ReadonlySet<string>) {
  const effortArgs = noEffort.has(model) ? [] : ['--effort', effort === 'none' ? 'low' : effort];
  return ['--model', cliModelName(model), ...effortArgs];
}

export function systemPromptArgs(promptFile: string | undefined, tools: string[] = [], settings?: string): string[] {
  return [
    ...(promptFile ? ['--system-prompt-file', promptFile] : []),
    '--tools',
    tools.join(),
    ...(settings ? ['--settings', settings] : []),
  ];
}

export function schemaArgs(schema: JsonSchema | undefined): string[] {
  return schema ? ['--json-schema', JSON.stringify(schema)] : [];
}

export function mcpConfig({ url, token }: { url: string; token: string }): string {
  const server = { type: 'http', url, headers: { Authorization: `Bearer ${token}` } };
  return JSON.stringify({ mcpServers: { [mcpServerName]: server } });
}
