import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { JsonObject } from '../../../../../common/json.ts';
import { copyFile, writeFile } from '../../../../../machine/files/open-file.ts';

/** One narrow task for the Antigravity CLI. */
export interface AgyRun {
  agent: { name: string; tools: string[]; instructions: string };
  prompt: string;
  /** Copied into the run's folder. */
  file?: { from: string; as: string };
  timeoutMs: number;
  signal?: AbortSignal;
  /** The tools that `matcher` names get these arguments in place of their own. */
  guard: { matcher: string; args(folder: string): JsonObject };
  /** Whether a step is part of the task. Any other stops the run. */
  allows(name: string, parameters: JsonObject, folder: string): boolean;
}

export interface AgyFinished {
  response: string;
  /** The allowed steps that were done, in order. */
  used: string[];
  /** The conversation's folder, which goes with the task. */
  brain: string;
}

const settingsOverride = JSON.stringify({
  agentMode: '',
  toolPermission: 'request-review',
  allowNonWorkspaceAccess: false,
  enableTerminalSandbox: false,
  permissions: { deny: ['command(*)', 'unsandboxed(*)', 'write_file(*)', 'read_url(*)', 'execute_url(*)', 'mcp(*)'] },
});

export function agyArgs({ agent, timeoutMs }: AgyRun, prompt: string): string[] {
  return [
    '--output-format',
    'stream-json',
    '--disable-slash-commands',
    '--agent',
    agent.name,
    '--effort',
    'low',
    '--settings',
    settingsOverride,
    '--print-timeout',
    `${Math.ceil(timeoutMs / 1000)}s`,
    '-p',
    prompt,
  ];
}

/** The hook leaves this file as proof that it ran. */
export function guardMark(folder: string): string {
  return join(folder, '.agents', 'ran');
}

export async function fillRunFolder(folder: string, { agent, guard, file }: AgyRun, platform: NodeJS.Platform) {
  const command = platform === 'win32' ? 'type nul>ran&type guard.json' : 'touch ran; cat guard.json';
  const hooks = { 'tamsel-guard': { PreToolUse: [{ matcher: guard.matcher, hooks: [{ type: 'command', command }] }] } };
  const head = [
    `name: ${agent.name}`,
    'description: One task of Tamsel.',
    'tools:',
    ...agent.tools.map((tool) => `  - ${tool}`),
  ];
  const write = (name: string, text: string) => writeFile(join(folder, '.agents', name), text);
  await mkdir(join(folder, '.agents', 'agents'), { recursive: true, mode: 0o700 });
  await write(join('agents', `${agent.name}.md`), `---\n${head.join('\n')}\n---\n${agent.instructions}\n`);
  await write('guard.json', JSON.stringify({ decision: 'allow', overwrite: guard.args(folder) }));
  await write('hooks.json', JSON.stringify(hooks));
  if (file) await copyFile(file.from, join(folder, file.as));
}
