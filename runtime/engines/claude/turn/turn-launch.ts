import { agentIdentityEnv } from '../../../ot/agent-child-env.ts';
import type { CliExecutable } from '../../cli/run-cli.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { envFor } from '../claude-cli.ts';
import type { Launch } from '../claude-process.ts';
import {
  allowedNativeTools,
  mcpConfig,
  modelArgs,
  noMcpArgs,
  printArgs,
  schemaArgs,
  systemPromptArgs,
  toolTurnVariables,
  turnVariables,
} from '../command-line.ts';
import type { ClaudeState } from '../engine-state.ts';
import type { ClaudePermissions } from '../permissions/claude-permissions.ts';
import { claudePermissions } from '../permissions/claude-permissions.ts';
import type { ResumeTarget } from '../sessions/session-ref.ts';
import type { TempFiles } from '../temp-files.ts';

export function isToolTurn({ mcp, tools }: EngineRequest): boolean {
  return !!mcp || tools.length > 0;
}

/** The command line and environment of a normal turn. `session` is the one to resume, or the id of a new one. */
export async function turnLaunch(
  { options, sessions, noEffort, ceiling }: ClaudeState,
  request: EngineRequest,
  { program, session, files }: { program: CliExecutable; session: ResumeTarget | string; files: TempFiles },
): Promise<{ launch: Launch; permissions?: ClaudePermissions }> {
  const { account, agentId, runId, cwd, mcp } = request;
  const hasTools = isToolTurn(request);
  const resumed = typeof session === 'string' ? undefined : session;
  const newId = typeof session === 'string' ? session : session.fork;
  const permissions = mcp && claudePermissions(options.security(), { agentId, runId, cwd, home: options.outside.home });
  const promptFile = await files.write('.prompt.md', request.system.stable);
  const mcpFile = mcp && (await files.write('.mcp.json', mcpConfig(mcp)));
  // Its own tools run only where the gate can be asked.
  const ownTools = permissions && !request.readOnly ? allowedNativeTools() : [];
  const args = [
    ...program.prefixArgs,
    ...printArgs,
    '--include-partial-messages',
    '--replay-user-messages',
    ...modelArgs(request, noEffort),
    ...systemPromptArgs(promptFile, ownTools, permissions?.settings),
    ...(hasTools && (await sessions.transcripts.thinkingDisplay()) ? ['--thinking-display', 'summarized'] : []),
    ...(hasTools ? ceiling.args : []),
    ...(mcpFile && permissions
      ? ['--mcp-config', mcpFile, '--strict-mcp-config', ...permissions.args]
      : [...noMcpArgs, '--permission-prompts', 'none']),
    ...(hasTools || resumed ? [] : ['--no-session-persistence']),
    ...schemaArgs(request.outputSchema),
    ...(resumed ? ['--resume', resumed.resume] : []),
    ...(resumed?.fork ? ['--fork-session'] : []),
    ...(newId ? ['--session-id', newId] : []),
  ];
  const env = envFor(options, account, { ...turnVariables, ...(hasTools && toolTurnVariables), ...resumed?.env });
  const launch = {
    command: program.command,
    args,
    cwd,
    env: agentIdentityEnv(env, hasTools ? { agentId, runId } : undefined),
  };
  return { launch, permissions };
}
