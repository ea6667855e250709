import { randomUUID } from 'node:crypto';
import { compareVersions } from '../../../../common/compare-versions.ts';
import { errorText } from '../../../../common/errors.ts';
import { asNumber, asText, type JsonObject } from '../../../../common/json.ts';
import type { Account } from '../../../../common/records/account.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { appendFile } from '../../../../machine/files/open-file.ts';
import { pathWithin } from '../../../../machine/files/real-path.ts';
import { cliConfigDir } from '../../../models/accounts/sign-ins/homes/home-places.ts';
import { runCli } from '../../cli/run-cli.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import type { HistoryItem, RebuildProbe, RebuildRequest } from '../../contract/session-requests.ts';
import { traceCallId } from '../../shared/tool-calls.ts';
import { readControlAnswers } from '../account/auth-probe.ts';
import { askClaude, type ClaudeOptions, envFor, graceMs, notInstalledText, requireClaude } from '../claude-cli.ts';
import { cliModelName, noMcpArgs, printArgs, systemPromptArgs } from '../command-line.ts';
import { initRequest, jsonLines, objectsIn } from '../input-lines.ts';
import { isFailedResult, resultErrorText } from '../stream/take-result.ts';
import { resumeTarget, sessionIdOf, type Tier, tierOf } from './session-ref.ts';
import {
  deleteTranscript,
  readTail,
  sizeOf,
  type TranscriptPlaces,
  transcriptsInHome,
  writeTranscript,
} from './transcript-files.ts';
import { type TranscriptFacts, transcriptLines } from './transcript-lines.ts';

const firstWithThinkingDisplay = '2.1.303';
const probeCall = { name: 'ostrel.probe', args: {}, callId: 'toolu_ostrel_probe', output: 'ok' };
const probeTranscript: HistoryItem[] = [
  { itemId: 'm1', kind: 'm', role: 'user', text: 'Probe of the app: an earlier request.' },
  { itemId: 't2', kind: 't', role: 'tool', text: '', call: probeCall },
  { itemId: 'a3', kind: 'a', role: 'assistant', text: 'Probe of the app: an earlier answer.' },
];

/** The transcripts from which Claude Code resumes its sessions: it writes, continues, finds and deletes them. */
export class ClaudeTranscripts {
  /** Written, and not yet used by a turn. */
  readonly #fresh = new Set<string>();
  #version?: string;
  #reading?: Promise<string | undefined>;

  constructor(private readonly options: ClaudeOptions) {}

  remember(version: string | undefined): void {
    this.#version = version ?? this.#version;
  }

  async cliVersion(): Promise<string | undefined> {
    if (this.#version) return this.#version;
    this.#reading ??= askClaude(this.options, 'version').finally(() => (this.#reading = undefined));
    this.remember((await this.#reading)?.match(/\d+\.\d+\.\d+/)?.[0]);
    return this.#version;
  }

  async thinkingDisplay(): Promise<boolean> {
    return compareVersions((await this.cliVersion()) ?? '', firstWithThinkingDisplay) >= 0;
  }

  /** Called as a turn takes the ref. */
  async before(ref: string): Promise<{ rebuilt: boolean; grownFrom?: number }> {
    return { rebuilt: this.#fresh.delete(ref), grownFrom: tierOf(ref) === 'path' ? await sizeOf(ref) : undefined };
  }

  async rebuild({ probe, account, items, cwd, model, toolNames, generation }: RebuildRequest) {
    const tier = probe.tier === 'project' ? 'project' : 'path';
    if (tier === 'project' && !this.#ownHome(account))
      throw new Error('the project tier needs an app-owned Claude home');
    const facts = await this.#facts(account, cwd, model, toolNames);
    const lines = transcriptLines(items, facts);
    if (lines.length === 0) throw new Error('nothing to rebuild');
    return { ref: await this.#write(tier, account, facts.sessionId, lines), generation, items: lines.length };
  }

  /** Adds the request's trace to the session as calls that it has made. Gives the ref to resume. */
  async injectTrace({ account, cwd, model, runId, trace }: EngineRequest, ref: string | undefined): Promise<string> {
    const items = (trace?.calls ?? []).map(({ tool: name, args, output }, index): HistoryItem => {
      const call = { name, args, output, callId: traceCallId(runId, index) };
      return { itemId: `trace${index}`, kind: 't', role: 'tool', text: '', call };
    });
    const facts = { ...(await this.#facts(account, cwd, model, [])), closingText: '(I have looked that up.)' };
    if (!ref) return this.#write('path', account, facts.sessionId, transcriptLines(items, facts));

    const path = await this.transcriptOf(account, ref);
    if (!path) throw new Error('the session transcript was not found');
    const tail = await readTail(path);
    // The last lines are notes about the session, and have no uuid.
    const last = objectsIn(tail).findLast(({ uuid, isSidechain }) => asText(uuid) && !isSidechain);
    if (!last) throw new Error('the session transcript has no record to continue');
    const lines = transcriptLines(items, {
      ...facts,
      parentUuid: asText(last.uuid),
      sessionId: asText(last.sessionId) || sessionIdOf(ref),
      version: asText(last.version) || facts.version,
    });
    await appendFile(path, (tail.endsWith('\n') ? '' : '\n') + jsonLines(lines));
    return ref;
  }

  /** The sum from which Claude Code will count on when it resumes or forks the session. */
  async costSoFar(account: Account, ref: string): Promise<number | undefined> {
    const path = await this.transcriptOf(account, ref);
    const tail = path ? await readTail(path, 65_536).catch(() => '') : '';
    return asNumber(objectsIn(tail).findLast(({ type }) => type === 'cost-state')?.totalCostUSD);
  }

  async transcriptOf(account: Account, ref: string): Promise<string | undefined> {
    if (tierOf(ref) === 'path') return (await sizeOf(ref)) === undefined ? undefined : ref;
    return (await transcriptsInHome(this.#places(account).home, ref))[0];
  }

  /** Whether this version of Claude Code resumes what `rebuild` writes, and from where. */
  async probe(account: Account, cwd: string): Promise<RebuildProbe> {
    const version = (await this.cliVersion().catch(() => undefined)) ?? 'unknown';
    if (!(await this.options.finder.find('claude'))) return { version, ok: false, reason: notInstalledText };
    const probe = (tier: Tier) => probeResumeTier(this.options, tier, this.#places(account), { account, cwd, version });
    const byPath = await probe('path');
    if (!byPath) return { version, ok: true, tier: 'path' };
    const reason = `path resume: ${byPath}`;
    if (!this.#ownHome(account)) return { version, ok: false, reason };
    const inProject = await probe('project');
    if (inProject) return { version, ok: false, reason: `${reason}; project folder: ${inProject}` };
    return { version, ok: true, tier: 'project', reason };
  }

  delete(account: Account, ref: string): Promise<string> {
    this.#fresh.delete(ref);
    return deleteTranscript(ref, this.#places(account));
  }

  async #facts(account: Account, cwd: string, model: string, toolNames: string[]): Promise<TranscriptFacts> {
    const [version, now] = [await this.cliVersion(), this.options.clock.now()];
    return { sessionId: randomUUID(), accountId: account.id, model: cliModelName(model), cwd, toolNames, version, now };
  }

  async #write(tier: Tier, account: Account, sessionId: string, lines: JsonObject[]): Promise<string> {
    const ref = await writeTranscript(tier, this.#places(account), sessionId, lines);
    this.#fresh.add(ref);
    return ref;
  }

  #places(account: Account): TranscriptPlaces {
    return { transcriptsDir: this.options.transcriptsDir, home: cliConfigDir(account, this.options.outside) };
  }

  #ownHome({ home, detected }: Account): boolean {
    return !!home && !detected && this.options.accountsRoots.some((root) => pathWithin(root, home));
  }
}

/** Has Claude Code load a transcript of that tier, without asking a model. Gives the reason when it does not. */
async function probeResumeTier(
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
