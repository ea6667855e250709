import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { instructionsMax } from '../../../common/org/instruction-sections.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { SystemFileNotice, SystemFileProblem } from '../../../common/records/agent-folder-info.ts';
import { normalizeText } from '../../../common/text/normalize-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type ReadResult, sigOf } from '../../../machine/files/read-text-file.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { agentFiles, agentFolderPath, agentSystemFile } from '../../storage/agent-folder.ts';
import type { Database } from '../../storage/database.ts';
import { TextDocument } from '../../storage/text-files/text-document.ts';
import { readManifest, writeManifest } from './agent-manifest.ts';
import { rewrittenFile, textsIn } from './others-text.ts';
import { systemNotice } from './system-notices.ts';

/** By agent, in the database: a crash that empties the file cannot reach it there. */
const keptTexts = 'agent-system-texts';

/** File systems and clocks differ a little. */
const slackMs = 2 * secondMs;

/** One agent's folder: writes it, and remembers enough of it to tell what changed and to put it back. */
export class AgentFolderWriter {
  readonly system: SystemFile;
  readonly #path: string;
  #home?: string;
  #filesSig = '';
  #skillsSig = '';

  constructor(
    private readonly services: Services,
    private readonly agentId: string,
  ) {
    this.#path = agentFolderPath(services.paths.data, agentId);
    this.system = new SystemFile(services, agentId);
    this.filesChanged();
    this.skillsChanged();
  }

  /** Without a home, that of an `agent.json` which is there already stays. */
  writeFolder(agent: Agent, instructions: string, home?: string): void {
    this.system.writeFolder(instructions, () => this.writeManifest(agent, home ?? this.#manifest()?.home));
    this.filesChanged();
  }

  writeManifest(agent: Agent, home: string | undefined): void {
    writeManifest(this.services.paths.data, this.services.rootWatcher, agent, home);
    this.filesChanged();
  }

  /** Follows a new name or role. A file that is missing, or that somebody is still mending, is left as it is. */
  refreshManifest(agent: Agent): void {
    const manifest = this.#manifest();
    if (!manifest || manifest.unusable) return;
    try {
      this.writeManifest(agent, manifest.home);
    } catch (error) {
      this.services.log.debug('agent.json not updated', { agentId: agent.id, error: errorText(error) });
    }
  }

  /** Writes a removed SYSTEM.md again from the text read last; a removed folder gets its home back too. */
  restore(agent: Agent): void {
    const text = this.system.lostText();
    if (text === undefined) return;
    this.writeFolder(agent, text, existsSync(this.#path) ? undefined : this.#home);
    this.services.log.info('SYSTEM.md was removed and is written again', { agentId: agent.id });
  }

  /** Whether SYSTEM.md, HUMAN.md or `agent.json` changed since this was last asked. */
  filesChanged(): boolean {
    const before = this.#filesSig;
    const { system, human, manifest } = agentFiles;
    this.#filesSig = [system, human, manifest].map((name) => sigOf(join(this.#path, name))).join('|');
    if (this.#filesSig === before) return false;
    const current = this.#manifest();
    if (current) this.#home = current.home;
    return true;
  }

  /** Whether a main skill changed since this was last asked. */
  skillsChanged(): boolean {
    const before = this.#skillsSig;
    const folder = join(this.#path, agentFiles.skills);
    const names = attempt(() => readdirSync(folder).sort()) ?? [];
    this.#skillsSig = names.map((name) => `${name}@${sigOf(join(folder, name, 'SKILL.md')) ?? ''}`).join('|');
    return this.#skillsSig !== before;
  }

  #manifest() {
    return readManifest(this.services.paths.data, this.agentId);
  }
}

/** One agent's SYSTEM.md. The file is the truth; while it cannot be used, the text read last stands in for it. */
class SystemFile {
  readonly #document: TextDocument<SystemFileProblem>;
  #lastText?: string;
  /** Read or written last, also before this start. */
  #kept?: string;
  /** The app has found the folder at its start. Into one that comes from another PC, the files come one by one. */
  #wasThere = false;

  constructor(
    private readonly services: Services,
    private readonly agentId: string,
  ) {
    this.#document = new TextDocument({
      file: agentSystemFile(services.paths.data, agentId),
      limits: { maxBytes: 12 * instructionsMax, maxChars: 3 * instructionsMax },
      clock: services.clock,
      writes: services.rootWatcher,
      onNotice: () => this.#noticeChanged(),
    });
    this.#kept = services.kv.get<string>(keptTexts, agentId);
  }

  /** At the start of the app. */
  begin(): void {
    this.#wasThere = this.#hasManifest();
  }

  get notice(): SystemFileNotice | undefined {
    const { notice } = this.#document;
    return notice && systemNotice(notice);
  }

  get inUse(): boolean {
    return this.#check().kind === 'ok';
  }

  /** `cameIn`: from another of the owner's PCs, which has seen to who reads what. */
  read(cameIn = false): string {
    const result = this.#check();
    if (result.kind === 'ok') this.#use(cameIn ? result.text : this.#asWritten(result.text));
    if (result.kind === 'problem') this.#lastText ??= this.#kept;
    // Deleted while the app was closed, it is meant to be gone.
    if (result.kind === 'missing' && this.#lastText === undefined) this.#forget();
    if (result.kind === 'missing') this.#document.setNotice(this.#everExisted() ? 'missing' : undefined);
    else this.#document.setNotice(result.kind === 'problem' ? result.problem : undefined);
    return this.#lastText ?? '';
  }

  /** Says whether the file changed. One that cannot be used is kept beside the new one. */
  write(text: string): boolean {
    const next = normalizeText(text);
    const current = this.#check();
    if (current.kind === 'ok' && current.text === next) {
      this.read();
      return false;
    }
    if (current.kind === 'problem' && current.problem !== 'empty') this.#document.keepRejected();
    try {
      this.#put(next);
    } catch (error) {
      this.services.log.warn('SYSTEM.md not written', { agentId: this.agentId, error: errorText(error) });
      this.#document.setNotice('unwritable');
      throw new OstrelError(
        'unavailable',
        'The instructions could not be saved: SYSTEM.md in the agent folder cannot be written.',
      );
    }
    return true;
  }

  /** Writes the folder with this text, which is in use from now on even when the disk refuses it. */
  writeFolder(text: string, writeManifest: () => void): void {
    this.#use(normalizeText(text));
    try {
      writeManifest();
      this.#put(this.#lastText ?? '');
    } catch (error) {
      this.services.log.warn('agent folder not written', { agentId: this.agentId, error: errorText(error) });
      this.#document.setNotice('unwritable');
    }
  }

  /** The text to put back, when the file was removed while the app ran. */
  lostText(): string | undefined {
    return this.#document.safeCheck().kind === 'missing' ? this.#lastText : undefined;
  }

  forgetLostText(): void {
    if (this.lostText() !== undefined) this.#forget();
  }

  #forget(): void {
    if (this.#kept !== undefined) this.services.kv.delete(keptTexts, this.agentId);
    this.#lastText = this.#kept = undefined;
  }

  #put(text: string): void {
    this.#document.write(text && `${text}\n`);
    this.#use(text);
    this.#document.setNotice(undefined);
  }

  /** A coding agent or a command may have written it, with what the owner told the agent alone. */
  #asWritten(text: string): string {
    if (this.#kept === undefined || text === this.#kept) return text;
    const by = workedAgentAt(this.services.db, statSync(this.#document.file).mtimeMs) ? 'agent' : 'owner';
    const next = rewrittenFile(this.#kept, text, by);
    if (next !== text) guarded(this.services.log, 'SYSTEM.md not marked', () => this.#put(next));
    return next;
  }

  #use(text: string): void {
    this.#lastText = text;
    if (text === this.#kept) return;
    this.#kept = text;
    const { kv, clock, log } = this.services;
    guarded(log, 'text of SYSTEM.md not kept', () => kv.set(keptTexts, this.agentId, text, clock.now()));
  }

  /** A crashed editor or a power cut leaves an empty file, so only the app's own counts as no instructions. */
  #check(): ReadResult | { kind: 'problem'; problem: SystemFileProblem } {
    const result = this.#document.safeCheck();
    if (result.kind !== 'ok') return result;
    if (!result.text && this.#kept) return { kind: 'problem', problem: 'empty' };
    const texts = textsIn(result.text);
    return Math.max(texts.forOwnerAlone().length, texts.others.length) > instructionsMax
      ? { kind: 'problem', problem: 'too-large' }
      : result;
  }

  #everExisted(): boolean {
    return this.#lastText !== undefined || (this.#wasThere && this.#hasManifest());
  }

  #hasManifest(): boolean {
    return readManifest(this.services.paths.data, this.agentId) !== undefined;
  }

  #noticeChanged(): void {
    const { agentId, notice, services } = this;
    if (notice) services.log.warn('agent folder notice', { agentId, problem: notice.problem });
    services.db.afterCommit(() => services.bus.emit('agentCore.changed', { agentId }));
  }
}

/** Whether a turn ran on this PC at that time, which may have written what changed then. */
function workedAgentAt(db: Database, at: number): boolean {
  const sql = `SELECT 1 FROM runs WHERE device_id IS NULL AND started_at <= ? AND (ended_at IS NULL OR ended_at >= ?) LIMIT 1`;
  return db.get(sql, [at + slackMs, at - slackMs]) !== undefined;
}
