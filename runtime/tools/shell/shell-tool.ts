import { statSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { errorText, throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { raceAbort } from '../../../common/race-abort.ts';
import { brief, firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { visibleLine } from '../../../common/text/visible-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { longestTimerMs } from '../../../common/time/timers.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { agentChildEnv } from '../../ot/agent-child-env.ts';
import { needsOfCommand } from '../../security/gate/owners-turn.ts';
import { textsByName, useSecrets, withSecretNames } from '../../security/secrets/tools/use-secrets.ts';
import { scratchNames } from '../../storage/scratch-names.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { defineTool } from '../define-tool.ts';
import { existingPath, pathField } from '../files/existing-path.ts';
import { followCommand } from '../files/seen-files.ts';
import { runCwd } from '../files/workspace-paths.ts';
import { maskText } from '../pipeline/masking.ts';
import { maskedStepRefusal, masksNote } from '../pipeline/masks-in-step.ts';
import { verdictFor } from '../pipeline/pass-gate.ts';
import { maxWaitSeconds, reviewTimeout } from '../timeout-review.ts';
import { msToAnswer, type ToolContext } from '../tool-context.ts';
import type { Need } from '../tool-definition.ts';
import { errorResult, resultText, type ToolCallResult, textResult, withLine } from '../tool-result.ts';
import { commandRefusal } from './command-refusal.ts';
import { filesLost, pathsLost } from './files-lost.ts';
import { filesRun } from './files-run.ts';
import { ShellJob } from './shell-job.ts';
import { commandWords } from './words/command-words.ts';
import { fileNeeds } from './words/file-needs.ts';

/** So long a person's line waits for a command to end by itself. */
const shortRunMs = 10 * secondMs;
const maxShownChars = 200;
const defaultTimeoutSeconds = 120;
/** However the reviews decide, a call ends before the turn's watchdog would cut it. */
const longestRunSeconds = 2 * maxWaitSeconds;

export const shellTool = defineTool({
  name: 'shell.exec',
  description: `Runs a command in ${process.platform === 'win32' ? 'PowerShell' : 'the system shell'} and gives its output and exit code. It has no input to read; a program that should outlive the call runs in the background with its output sent to a file. Stored secrets go in through env. I delete with files.delete.`,
  direct: ['without-own-tools', 'without-shell'],
  fields: {
    command: is.text(32_000),
    cwd: pathField.maybe().about('Default the workspace.'),
    why: is
      .text(200)
      .maybe()
      .about('What it is for, in few words for the person, who may be asked: in their language.'),
    env: textsByName.maybe().about('Further variables; a secret://<id> in a value becomes the secret.'),
    timeoutSeconds: is
      .integer(1, maxWaitSeconds)
      .maybe()
      .about(`After this time the command is looked at, and ended if it hangs. Default ${defaultTimeoutSeconds}.`),
  },
  category: 'write_system',
  does: 'sends',
  shows: 'inside',
  remote: true,
  reasonArg: 'why',
  waitFor: 'no surface',
  needs: {
    gate: 'commands',
    files: ['cwd'],
    runs: ({ command, cwd, env }, context) =>
      filesRun(context.services, command, {
        cwd: runCwd(context, cwd),
        env: { ...context.services.outside.env, ...env },
      }),
    asFiles: ({ command, cwd, env }, context) =>
      env || mayReplacePrograms(context) ? undefined : fileNeeds(context.services, command, runCwd(context, cwd)),
    more: ({ why, command, env = {} }, context) => [
      ...reasonNeed(context, why),
      ...needsOfCommand([command, ...Object.values(env)].join('\n'), context),
    ],
    byOt: [],
  },
  // Only a question needs them.
  async lookUp({ command, cwd, env }, context) {
    if (context.deviceId || verdictFor(context, { capability: 'commands' }) === 'open') return {};
    const { services } = context;
    const folder = runCwd(context, cwd);
    const wish = env ? undefined : commandWords(services, command, folder);
    const lost = await filesLost(context, pathsLost(services, command, folder));
    return { ...(wish && { wish }), names: { lost } };
  },
  refusedNow(context, { command, cwd, env }) {
    if (!command.trim()) return 'command is empty.';
    const folder = runCwd(context, cwd);
    if (attempt(() => statSync(folder))?.isFile()) return `${folder} is not a folder.`;
    return commandRefusal(context.services, command, {
      cwd: runCwd(context, cwd),
      env: { ...context.services.outside.env, ...env },
    });
  },
  describe({ command, cwd, env = {} }, context) {
    // Variables change what a command does, and so does its cut-off end: the person who is asked learns of both.
    const names = Object.keys(env).join(', ');
    const length = command.trim().length > maxShownChars ? `${command.length} characters, beginning: ` : '';
    const summary = `Run ${names && `with ${names} set: `}${length}${visibleLine(command, maxShownChars)}${cwd ? ` (in ${cwd})` : ''}`;
    const variables = Object.entries(env).map(([name, value]) => `${name}=${value}`);
    const resource = commandResource(command, cwd);
    return {
      summary: withSecretNames(context, summary, Object.values(env), 'in its environment'),
      wish: withSecretNames(
        context,
        `run a command${cwd ? ` in ${cwd}` : ''}`,
        Object.values(env),
        'in its environment',
      ),
      given: [...variables, command].join('\n'),
      resource,
      reversible: false,
      external: true,
    };
  },
  async run({ command, cwd: givenCwd, env: givenEnv = {}, timeoutSeconds = defaultTimeoutSeconds }, context) {
    const { services, agent, runId, signal } = context;
    const { path: cwd, stats } = await existingPath(context, runCwd(context, givenCwd));
    if (!stats.isDirectory()) throwBadRequest(`${cwd} is not a folder.`);
    const refusal = maskedStepRefusal(services, { text: command, cwd });
    if (refusal) return errorResult(refusal);
    const secrets = await useSecrets(context, Object.values(givenEnv), 'shell');
    const filled = Object.fromEntries(Object.entries(givenEnv).map(([name, value]) => [name, secrets.fill(value)]));
    // Without a name, the `ot` of another PC's agent would speak as the person here.
    const env = { ...agentChildEnv(services, { agentId: agent.id, runId }), ...filled };
    const lost = pathsLost(services, command, cwd);
    if (context.yes.named?.lost) context.yes.require({ lost: await filesLost(context, lost) });
    signal.throwIfAborted();

    const noteEnd = followCommand(
      context,
      lost.map(({ path }) => path),
    );
    const job = new ShellJob(services, command, { cwd, env });
    const outputNow = () =>
      job.output.text((text) => maskText(services, secrets.mask(text))).trimEnd() || '(no output)';
    const ending = resultOf(job, timeoutSeconds, outputNow, context).then((result) => {
      noteEnd();
      return withLine(result, masksNote(command));
    });
    const spokenTo = personWaits(context).then(() => 'A person has written meanwhile, and I read it now');
    const first = Promise.race([ending, spokenTo]);
    const inTime = await waitAtMost(Math.min(msToAnswer(context), longestTimerMs), first);
    const result = inTime ? await first : 'My engine waits no longer for one call';
    return typeof result === 'string' ? goesOn(ending, outputNow(), result, context) : result;
  },
});

/** Whether the agent may write where programs are looked for: `ls` could then be one of its own. */
function mayReplacePrograms(context: ToolContext): boolean {
  const folders = context.services.outside.env.PATH?.split(delimiter) ?? [];
  return folders.some((path) => verdictFor(context, { capability: 'write', path: path || '.' }) === 'open');
}

/** Who follows others' words would repeat theirs. */
function reasonNeed({ services, agent, runId }: ToolContext, why = ''): Need[] {
  if (!why.trim() || colleagueView(services, runId)) return [];
  return [{ capability: 'commands', about: `${agent.name} says: "${brief(why, maxShownChars)}"` }];
}

async function resultOf(
  job: ShellJob,
  timeoutSeconds: number,
  outputNow: () => string,
  context: ToolContext,
): Promise<ToolCallResult> {
  const stopped = await watchJob(job, timeoutSeconds, outputNow, context);
  if (stopped) await job.kill();
  const exitCode = await job.ended;
  const output = outputNow();
  if (stopped) return { ...errorResult(`${output}\n[Ended early: ${stopped}]`), effect: { status: 'unknown' } };
  const text = `${output}\n[${exitCode === undefined ? 'ended by a signal' : `exit code ${exitCode}`}]`;
  return { ...(exitCode === 0 ? textResult : errorResult)(text), structured: { exitCode } };
}

/** Settles once a person has said something that is read only after this call, unless the command is a short one. */
async function personWaits({ services, agent, runId }: ToolContext): Promise<void> {
  const words = services.turns.nextWords(agent.id, runId);
  await waitAtMost(shortRunMs, new Promise(() => {}));
  await words;
}

/** The call is over before its command, which stays bound to the turn and leaves its result in a file. */
function goesOn(
  ending: Promise<ToolCallResult>,
  output: string,
  why: string,
  { services, callId, runId }: ToolContext,
): ToolCallResult {
  const file = join(services.paths.temp, scratchNames.commands, runId, `${sha256Hex(callId).slice(0, 12)}.txt`);
  const keep = async () => writeFileAtomic(file, resultText(await ending));
  void guardedAsync(services.log, 'result of a long command not kept', keep);
  const text = `It still runs. ${why}. The command goes on until this turn ends. Its output and exit code come into ${file}; a call with waitFor.file waits for them.`;
  return { ...textResult(`${output}\n[${text}]`), effect: { status: 'unknown' } };
}

function commandResource(command: string, cwd?: string): string {
  return `${firstChars(oneLine(command), 300)}@${cwd?.trim() || '.'}`;
}

/** Waits for the job's end; or gives the reason why it must be ended. */
async function watchJob(job: ShellJob, timeoutSeconds: number, outputNow: () => string, context: ToolContext) {
  const { services, agent, runId } = context;
  const over = new AbortController();
  const ended = job.ended.finally(() => over.abort()).catch(() => {});
  const signal = AbortSignal.any([context.signal, over.signal]);
  const start = performance.now();
  let seen = { bytes: 0, seconds: 0 };
  try {
    for (let seconds = timeoutSeconds; !(await waitAtMost(seconds * secondMs, raceAbort(context.signal, ended))); ) {
      const elapsedSeconds = Math.round((performance.now() - start) / secondMs);
      if (elapsedSeconds >= longestRunSeconds) return 'It ran for an hour; longer work runs in the background.';
      const news = {
        secondsSinceLastLook: elapsedSeconds - seen.seconds,
        newOutputChars: job.output.bytes - seen.bytes,
      };
      seen = { bytes: job.output.bytes, seconds: elapsedSeconds };
      const call = {
        agent,
        tool: 'shell.exec',
        args: {},
        output: outputNow(),
        elapsedSeconds,
        timeoutSeconds,
        ...news,
        signal,
      };
      const decision = await reviewTimeout(services, runId, call);
      if (decision.action === 'abort')
        return over.signal.aborted ? undefined : `It passed its time after ${elapsedSeconds} s. ${decision.reason}`;
      seconds = Math.min(decision.seconds, longestRunSeconds - elapsedSeconds);
    }
    return undefined;
  } catch (error) {
    return errorText(error);
  }
}
