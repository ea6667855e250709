import { randomUUID } from 'node:crypto';
import { errorText } from '../../../../common/errors.ts';
import { asText } from '../../../../common/json.ts';
import type { Account } from '../../../../common/records/account.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { runCli } from '../../cli/run-cli.ts';
import type { HistoryItem } from '../../contract/session-requests.ts';
import { readControlAnswers } from '../account/auth-probe.ts';
import type { ClaudeOptions } from '../claude-cli.ts';
import { envFor, graceMs, requireClaude } from '../claude-cli.ts';
import { noMcpArgs, printArgs, systemPromptArgs } from '../command-line.ts';
import { initRequest, jsonLines, objectsIn } from '../input-lines.ts';
import { isFailedResult, resultErrorText } from '../stream/take-result.ts';
import type { Tier } from './session-ref.ts';
import { resumeTarget } from './session-ref.ts';
import type { TranscriptPlaces } from './transcript-files.ts';
import { deleteTranscript, writeTranscript } from './transcript-files.ts';
import { transcriptLines } from './transcript-lines.ts';

const probeCall = { name: 'ostrel.probe', args: {}, callId: 'toolu_ostrel_probe', output: 'ok' };
const probeTranscript: HistoryItem[] = [
  { itemId: 'm1', kind: 'm', role: 'user', text: 'Probe of the app: an earlier request.' },
  { itemId: 't2', kind: 't', role: 'tool', text: '', call: probeCall },
  { itemId: 'a3', kind: 'a', role: 'assistant', text: 'Probe of the app: an earlier answer.' },
];

/** Has Claude Code load a transcript of that tier, without asking a model. Gives the reason when it does not. */
export async function probeResumeTier(
  options: ClaudeOptions,
  tier: Tier,
  places: TranscriptPlaces,
  { account, cwd, version }: { account: Account; cwd: string; version: string },
): Promise<string | undefined> {
  const sessionId = randomUUID();
  const facts = { sessionId, cwd, version, model: 'probe', toolNames: [probeCall.name], now: options.clock.now() };
  let ref: string | undefined;
  try {
    ref = await writeTranscript(tier, places, sessionId, transcriptLines(probeTranscript, facts));
    const { resume, env } = resumeTarget(ref);
    const args = [...printArgs, ...systemPromptArgs(undefined), ...noMcpArgs, '--resume', resume];
    // Without it, Claude Code writes the transcript anew as it ends, after we have deleted it.
    args.push('--no-session-persistence');
    const { stdout, timedOut } = await runCli(options.supervisor, await requireClaude(options), args, {
      owner: `claude-rebuild-probe:${account.id}`,
      env: envFor(options, account, env),
      cwd,
      stdin: jsonLines([initRequest]),
      timeoutMs: minuteMs,
      maxBytes: 262_144,
      graceMs,
      until: (output) => output.endsWith('\n') && /"request_id":"init"|"type":"result"/.test(output),
    });
    const reason = timedOut ? 'no answer' : readResumeAnswer(stdout);
    return reason && firstChars(reason, 200);
  } catch (error) {
    return firstChars(errorText(error), 200) || 'failed';
  } finally {
    if (ref) await deleteTranscript(ref, places, { cliCopies: true }).catch(() => {});
  }
}

function readResumeAnswer(stdout: string): string | undefined {
  const failed = objectsIn(stdout).find((line) => line.type === 'result' && isFailedResult(line));
  if (failed) return resultErrorText(failed) || 'error result';
  const answer = readControlAnswers(stdout).get('init');
  if (!answer) return 'the resumed session did not start';
  return answer.subtype === 'success' ? undefined : asText(answer.error) || 'initialize failed';
}
