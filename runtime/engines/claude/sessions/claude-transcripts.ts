import { randomUUID } from 'node:crypto';
import { compareVersions } from '../../../../common/compare-versions.ts';
import { asNumber, asText, type JsonObject } from '../../../../common/json.ts';
import type { Account } from '../../../../common/records/account.ts';
import { appendFile } from '../../../../machine/files/open-file.ts';
import { pathWithin } from '../../../../machine/files/real-path.ts';
import { cliConfigDir } from '../../../models/accounts/sign-ins/homes/home-places.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import type { HistoryItem, RebuildProbe, RebuildRequest } from '../../contract/session-requests.ts';
import { traceCallId } from '../../shared/tool-calls.ts';
import { askClaude, type ClaudeOptions, notInstalledText } from '../claude-cli.ts';
import { cliModelName } from '../command-line.ts';
import { jsonLines, objectsIn } from '../input-lines.ts';
import { probeResumeTier } from './resume-probe.ts';
import { sessionIdOf, type Tier, tierOf } from './session-ref.ts';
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
