import { statSync } from 'node:fs';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { instructionsMax } from '../../../common/org/instruction-sections.ts';
import type { SystemFileNotice, SystemFileProblem } from '../../../common/records/agent-folder-info.ts';
import { normalizeText } from '../../../common/text/normalize-text.ts';
import type { ReadResult } from '../../../machine/files/read-text-file.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { agentSystemFile } from '../../storage/agent-folder.ts';
import { TextDocument } from '../../storage/text-files/text-document.ts';
import { readManifest } from './agent-manifest.ts';
import { rewrittenFile, textsIn } from './others-text.ts';
import { systemNotice } from './system-notices.ts';
import { workedAgentAt } from './worked-at.ts';

/** By agent, in the database: a crash that empties the file cannot reach it there. */
const keptTexts = 'agent-system-texts';

/** One agent's SYSTEM.md. The file is the truth; while it cannot be used, the text read last stands in for it. */
export class SystemFile {
  readonly #document: TextDocument<SystemFileProblem>;
  #lastText?: string;
  /** Read or written last, also before this start. */
  #kept?: string;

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
    const { own, others } = textsIn(result.text);
    return Math.max(own.length, others.length) > instructionsMax ? { kind: 'problem', problem: 'too-large' } : result;
  }

  #everExisted(): boolean {
    return this.#lastText !== undefined || readManifest(this.services.paths.data, this.agentId) !== undefined;
  }

  #noticeChanged(): void {
    const { agentId, notice, services } = this;
    if (notice) services.log.warn('agent folder notice', { agentId, problem: notice.problem });
    services.db.afterCommit(() => services.bus.emit('agentCore.changed', { agentId }));
  }
}
