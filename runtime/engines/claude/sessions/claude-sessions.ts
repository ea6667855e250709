import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { compareVersions } from '../../../../common/compare-versions.ts';
import { errorText } from '../../../../common/errors.ts';
import { asNumber, asText, type JsonObject } from '../../../../common/json.ts';
import { keepNewest } from '../../../../common/keep-newest.ts';
import type { Account } from '../../../../common/records/account.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { appendFile } from '../../../../machine/files/open-file.ts';
import { samePath } from '../../../../machine/files/path-keys.ts';
import { pathWithin } from '../../../../machine/files/real-path.ts';
import { cliConfigDir } from '../../../models/accounts/sign-ins/homes/home-places.ts';
import { NativeSessionSeal, untrustedSessionText } from '../../cli/native-sessions/native-session-seal.ts';
import { runCli } from '../../cli/run-cli.ts';
import type { EngineRequest, SessionRef } from '../../contract/engine-request.ts';
import type { ForkRequest, HistoryItem, RebuildProbe, RebuildRequest } from '../../contract/session-requests.ts';
import { traceCallId } from '../../shared/tool-calls.ts';
import { readControlAnswers } from '../account/auth-probe.ts';
import { askClaude, type ClaudeOptions, envFor, graceMs, notInstalledText, requireClaude } from '../claude-cli.ts';
import { cliModelName, noMcpArgs, printArgs, systemPromptArgs } from '../command-line.ts';
import { initRequest, jsonLines, objectsIn } from '../input-lines.ts';
import { isFailedResult, resultErrorText } from '../stream/take-result.ts';
import type { LeftProcess } from '../turn/left-process.ts';
import type { TurnOutcome } from '../turn/live-turn.ts';
import { projectPrefix, type ResumeTarget, resumeTarget, sessionIdOf, type Tier, tierOf } from './session-ref.ts';
import {
  deleteTranscript,
  readTail,
  sizeOf,
  type TranscriptPlaces,
  transcriptsInHome,
  writeTranscript,
} from './transcript-files.ts';
import { type TranscriptFacts, transcriptLines } from './transcript-lines.ts';

const maxFolders = 500;
/** After its result, Claude Code soon has all of the turn in the transcript. */
const writtenMs = 500;

const maxPending = 200;
const firstWithThinkingDisplay = '2.1.303';
const probeCall = { name: 'ostrel.probe', args: {}, callId: 'toolu_ostrel_probe', output: 'ok' };
const probeTranscript: HistoryItem[] = [
  { itemId: 'm1', kind: 'm', role: 'user', text: 'Probe of the app: an earlier request.' },
  { itemId: 't2', kind: 't', role: 'tool', text: '', call: probeCall },
  { itemId: 'a3', kind: 'a', role: 'assistant', text: 'Probe of the app: an earlier answer.' },
];

/** What the engine knows of its sessions between turns. */
export class ClaudeSessions {
  readonly transcripts: ClaudeTranscripts;
  readonly forks: ClaudeForks;
  readonly trust: NativeSessionSeal;
  /** By ref: the working folder in which it last ran. */
  readonly folders = new Map<string, string>();
  /** By ref: Claude Code goes on writing a transcript from its result line until it exits. */
  readonly #closing = new Map<string, Promise<unknown>>();
  /** By ref: the process that stays after its turn for a command, and the agent whose it is. */
  readonly #left = new Map<string, { agentId: string; process: LeftProcess }>();

  constructor(options: ClaudeOptions) {
    this.transcripts = new ClaudeTranscripts(options);
    this.forks = new ClaudeForks(this.transcripts);
    const locate = (account: Account, ref: string) => this.transcripts.transcriptOf(account, ref);
    // Nothing is sealed while a process writes, so one measure does.
    this.trust = new NativeSessionSeal('claude', options.managed, locate, 0);
  }

  async rebuild(request: RebuildRequest): Promise<SessionRef & { items: number }> {
    const made = await this.transcripts.rebuild(request);
    await this.trust.sealed(request.account, made.ref, await this.transcripts.cliVersion());
    return made;
  }

  async fork(request: ForkRequest): Promise<SessionRef> {
    const { account, parentRef } = request;
    if (this.leftOn(parentRef)) await sleep(writtenMs);
    else await this.closed(parentRef);
    if (!(await this.trust.trusted(account, parentRef))) throw new Error(untrustedSessionText);
    const fork = await this.forks.fork(request, this.folders.get(parentRef));
    this.trust.opened(account, fork.ref);
    return fork;
  }

  async delete(account: Account, ref: string): Promise<string> {
    // A command may run on for days, and its process writes once more as it ends.
    if (this.leftOn(ref)) void this.closed(ref).then(() => this.delete(account, ref));
    else await this.closed(ref);
    this.folders.delete(ref);
    this.trust.forget(account, ref);
    this.forks.drop(ref);
    return this.transcripts.delete(account, ref);
  }

  /** After a turn: the session is sealed once its process has exited. */
  ran(
    { account, cwd, agentId }: EngineRequest,
    ref: string,
    version: string | undefined,
    { exited, left }: Pick<TurnOutcome, 'exited' | 'left'>,
  ): void {
    if (left) {
      this.#left.set(ref, { agentId, process: left });
      void exited.then(() => this.#left.delete(ref));
    }
    this.folders.delete(ref);
    keepNewest(this.folders.set(ref, cwd), maxFolders);
    this.trust.opened(account, ref);
    const closing = exited
      .then(() => this.trust.sealed(account, ref, version))
      .finally(() => this.#closing.get(ref) === closing && this.#closing.delete(ref));
    this.#closing.set(ref, closing);
  }

  /** Whether commands run on in the session's last process. One that is ending is only waited for. */
  leftOn(ref: string): boolean {
    return (this.#left.get(ref)?.process.names.length ?? 0) > 0;
  }

  leftBy(agentId: string): string[] {
    return [...this.#left.values()].flatMap((left) => (left.agentId === agentId ? left.process.names : []));
  }

  /** Ends what runs on after its turn. Says how many commands that were. */
  async stopLeft(): Promise<number> {
    const left = [...this.#left.values()].map(({ process }) => ({ process, count: process.names.length }));
    await Promise.all(left.map(({ process }) => process.stop()));
    return left.reduce((sum, { count }) => sum + count, 0);
  }

  /** Until its process is gone, a transcript grows. */
  async closed(ref: string): Promise<void> {
    await this.#closing.get(ref);
  }

  async allClosed(): Promise<void> {
    await Promise.all(this.#closing.values());
  }
}

/** Claude Code forks a session only as it starts a turn, so a fork waits here for its first. */
class ClaudeForks {
  readonly #pending = new Map<string, ResumeTarget>();

  constructor(private readonly transcripts: Pick<ClaudeTranscripts, 'transcriptOf'>) {}

  async fork({ parentRef, account, cwd }: ForkRequest, parentCwd: string | undefined): Promise<SessionRef> {
    const tier = tierOf(parentRef);
    const path = await this.transcripts.transcriptOf(account, parentRef);
    // By its id, a session is found only from the folder in which it ran.
    const isElsewhere = !tier && !(parentCwd && samePath(parentCwd, cwd));
    if (!path && isElsewhere) throw new Error("the parent session's transcript was not found in this account's home");
    if (!path) throw new Error("the parent session's transcript is gone");
    const id = randomUUID();
    const ref = tier === 'project' ? projectPrefix + id : id;
    this.#pending.set(ref, { ...resumeTarget(isElsewhere ? path : parentRef), fork: id });
    keepNewest(this.#pending, maxPending);
    return { ref, generation: 1 };
  }

  target(ref: string): ResumeTarget {
    return this.#pending.get(ref) ?? resumeTarget(ref);
  }

  settle(ref: string, sessionId: string | undefined, ok: boolean): void {
    if (ok || sessionId === this.#pending.get(ref)?.fork) this.drop(ref);
  }

  drop(ref: string): void {
    this.#pending.delete(ref);
  }
}

/** The transcripts from which Claude Code resumes its sessions: it writes, continues, finds and deletes them. */
class ClaudeTranscripts {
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
