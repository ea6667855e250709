import { randomUUID } from 'node:crypto';
import { agentIdentityEnv } from '../../../ot/agent-child-env.ts';
import type { CliExecutable } from '../../cli/run-cli.ts';
import { engineErrors } from '../../contract/engine-errors.ts';
import type { EngineRequest, EngineResult } from '../../contract/engine-request.ts';
import type { KeepOpenRequest } from '../../contract/session-requests.ts';
import { envFor, notInstalledText } from '../claude-cli.ts';
import {
  modelArgs,
  noMcpArgs,
  printArgs,
  schemaArgs,
  systemPromptArgs,
  toolTurnVariables,
  turnVariables,
} from '../command-line.ts';
import type { ClaudeState } from '../engine-state.ts';
import {
  accountFailure,
  failedWith,
  interrupted,
  plainEnding,
  stoppedUnexpectedly,
  turnOutput,
} from '../stream/turn-ending.ts';
import { TempFiles } from '../temp-files.ts';
import { turnContent } from '../turn/turn-content.ts';

/** Its code has the caller drop the session and open a new one. */
const sessionGone = failedWith({ code: 'conflict', message: 'The kept Claude Code session has ended.' });

/** Gives the ref of the new session. */
export async function startKept(state: ClaudeState, program: CliExecutable, request: KeepOpenRequest): Promise<string> {
  const { options, kept, purging, noEffort } = state;
  const { account, cwd } = request;
  await purging.get(account.id);
  const ref = randomUUID();
  const files = new TempFiles(options.promptsDir, `claude-kept-${ref.slice(0, 8)}`);
  const args = [
    ...program.prefixArgs,
    ...printArgs,
    '--include-partial-messages',
    ...modelArgs(request, noEffort),
    ...systemPromptArgs(await files.write('.prompt.md', request.system.stable)),
    ...noMcpArgs,
    '--permission-prompts',
    'none',
    '--no-session-persistence',
    '--session-id',
    ref,
    ...schemaArgs(request.outputSchema),
  ];
  const env = agentIdentityEnv(envFor(options, account, { ...turnVariables, ...toolTurnVariables }));
  kept.start(ref, account.id, { command: program.command, args, cwd, env }, () => void files.remove());
  return ref;
}

export async function keptTurn(state: ClaudeState, request: EngineRequest): Promise<EngineResult> {
  const { options } = state;
  const { session, account, signal } = request;
  const program = session ? undefined : await options.finder.find('claude');
  if (!session && !program) return { text: '', ...failedWith(engineErrors.unavailable(notInstalledText)) };
  const content = await turnContent(request);
  const ref = program ? await startKept(state, program, request).catch(() => undefined) : session?.ref;
  const kept = ref && state.kept.get(ref);
  const gone = session ? sessionGone : stoppedUnexpectedly;
  if (!ref || !kept) return { text: '', ...gone };

  const { parser, broken } = await kept.say(content, request);
  state.rememberWindows(account, parser.state.contextWindows);
  const fatal = signal.aborted ? undefined : (accountFailure(parser.state, options.clock.now()) ?? (broken && gone));
  if (fatal) kept.close();
  const ending = signal.aborted ? interrupted : fatal || plainEnding(parser.state);
  return { ...turnOutput(parser, request), ...ending, session: { ref, generation: session?.generation ?? 1 } };
}
