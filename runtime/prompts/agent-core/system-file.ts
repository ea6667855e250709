import { errorText, OstrelError } from '../../../common/errors.ts';
import { instructionsMax } from '../../../common/org/instruction-sections.ts';
import type { SystemFileNotice, SystemFileProblem } from '../../../common/records/agent-folder-info.ts';
import { normalizeText } from '../../../common/text/normalize-text.ts';
import type { Services } from '../../services.ts';
import { agentSystemFile } from '../../storage/agent-folder.ts';
import { TextDocument } from '../../storage/text-files/text-document.ts';
import { readManifest } from './agent-manifest.ts';
import { systemNotice } from './system-notices.ts';

/** One agent's SYSTEM.md. The file is the truth; while it cannot be used, the text read last stands in for it. */
export class SystemFile {
  readonly #document: TextDocument<SystemFileProblem>;
  #lastText?: string;

  constructor(
    private readonly services: Services,
    private readonly agentId: string,
  ) {
    this.#document = new TextDocument({
      file: agentSystemFile(services.paths.data, agentId),
      limits: { maxBytes: 4 * instructionsMax, maxChars: instructionsMax },
      clock: services.clock,
      writes: services.rootWatcher,
      onNotice: () => this.#noticeChanged(),
    });
  }

  get notice(): SystemFileNotice | undefined {
    const { notice } = this.#document;
    return notice && systemNotice(notice);
  }

  get inUse(): boolean {
    return this.#document.safeCheck().kind === 'ok';
  }

  read(): string {
    const result = this.#document.safeCheck();
    if (result.kind === 'ok') this.#lastText = result.text;
    if (result.kind === 'missing') this.#document.setNotice(this.#everExisted() ? 'missing' : undefined);
    else this.#document.setNotice(result.kind === 'problem' ? result.problem : undefined);
    return this.#lastText ?? '';
  }

  /** Says whether the file changed. One that cannot be used is kept beside the new one. */
  write(text: string): boolean {
    const next = normalizeText(text);
    const current = this.#document.safeCheck();
    if (current.kind === 'ok' && current.text === next) {
      this.read();
      return false;
    }
    if (current.kind === 'problem') this.#document.keepRejected();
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
    this.#lastText = normalizeText(text);
    try {
      writeManifest();
      this.#put(this.#lastText);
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
    if (this.lostText() !== undefined) this.#lastText = undefined;
  }

  #put(text: string): void {
    this.#document.write(text && `${text}\n`);
    this.#lastText = text;
    this.#document.setNotice(undefined);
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
