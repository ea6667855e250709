import { renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { type ChangeAuthor, type SecurityChange, unknownAuthors } from '../../../common/records/security-change.ts';
import type { SecurityMode } from '../../../common/security/security-settings.ts';
import {
  type SecurityTextName,
  type SecurityTopic,
  securityTextPath,
  teamVariantTopics,
} from '../../../common/security/security-topics.ts';
import type { Services } from '../../services.ts';
import { freeRejectedPath } from '../../storage/text-files/rejected-file.ts';
import { personName } from '../../visibility/member-names.ts';
import { type FileText, fillName, readSecurityFile, usableText, writeSecurityFile } from './text-files.ts';

export type CompanyTextNeeds = Pick<
  Services,
  'clock' | 'log' | 'paths' | 'db' | 'kv' | 'bus' | 'rootWatcher' | 'settings' | 'security' | 'texts'
>;

const ns = 'security.topics';
const byFileEdit: ChangeAuthor = { kind: 'other', name: unknownAuthors.textFile };

/** The company's text of one topic in one mode: its file, and the accepted text, which no edit of the file can reach. */
export class CompanyText {
  readonly path: string;
  readonly #file: string;

  constructor(
    private readonly services: CompanyTextNeeds,
    private readonly name: SecurityTextName,
  ) {
    this.path = securityTextPath(name.mode, name.topic);
    this.#file = join(services.paths.data, this.path);
  }

  onDisk(): FileText {
    return usableText(readSecurityFile(this.#file));
  }

  /** An edit that is going to be put back never counts, not even until the watcher has reported it. */
  inForce(): FileText {
    const accepted = this.#takesEdits() ? undefined : this.accepted();
    return accepted === undefined ? this.onDisk() : accepted;
  }

  /** Nothing before the file was first looked at. */
  accepted(): FileText | undefined {
    return this.services.kv.get<{ text: FileText }>(ns, this.path)?.text;
  }

  accept(text: FileText): void {
    const { kv, clock, db, bus } = this.services;
    kv.set(ns, this.path, { text }, clock.now());
    db.afterCommit(() => bus.emit('securityTexts.changed', {}));
  }

  write(text: FileText): void {
    writeSecurityFile(this.#file, text, this.services.rootWatcher);
  }

  standard(): string {
    return standardSecurityText(this.services, this.name.mode, this.name.topic);
  }

  /** As an agent or the person reads it. */
  shown(text: FileText): string {
    return fillName(text ?? this.standard(), personName(this.services));
  }

  change(by: ChangeAuthor, from: FileText, to: FileText): SecurityChange {
    const logged = (text: FileText) => `${text === null ? '(default) ' : ''}${this.shown(text)}`.trim();
    return { at: this.services.clock.now(), field: this.path, by, from: logged(from), to: logged(to) };
  }

  /** Makes the file and the accepted text agree again. Gives the change when that accepted an edit. */
  reconcile(): SecurityChange | undefined {
    const { log, security, rootWatcher } = this.services;
    const read = readSecurityFile(this.#file);
    const text = usableText(read);
    const accepted = this.accepted();
    if (accepted === undefined) this.accept(text);
    if (read.kind === 'problem') {
      this.#putBack(accepted ?? null, (rejected) => renameSync(this.#file, rejected));
      log.info('security text moved aside', { path: this.path, problem: read.problem });
    } else if (accepted !== undefined && accepted !== text) {
      if (this.#takesEdits()) {
        this.accept(text);
        return this.change(byFileEdit, accepted, text);
      }
      this.#putBack(accepted, text === null ? undefined : (rejected) => writeSecurityFile(rejected, text, rootWatcher));
      log.info('security text put back', { path: this.path, mode: security.current().mode });
    }
    return undefined;
  }

  #putBack(accepted: FileText, keepEdit?: (rejected: string) => void): void {
    if (keepEdit) {
      const rejected = freeRejectedPath(this.#file);
      // A folder of that name must not be able to keep an edit in place.
      rmSync(rejected, { force: true, recursive: true });
      keepEdit(rejected);
    }
    this.write(accepted);
  }

  #takesEdits(): boolean {
    return this.name.mode === 'trust' && this.services.security.current().mode === 'trust';
  }
}

/** The text that applies while the company has none of its own, with "{{name}}" still in it. */
function standardSecurityText(
  { settings, texts }: Pick<Services, 'settings' | 'texts'>,
  mode: SecurityMode,
  topic: SecurityTopic,
): string {
  const forTeam = teamVariantTopics.includes(topic) && settings.get().security?.pcUse === 'team';
  const read = (variant?: 'team') => texts.standard(securityTextPath(mode, topic, variant))?.text.trim() ?? '';
  return (forTeam && read('team')) || read();
}
