import { renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { type ChangeAuthor, type SecurityChange, unknownAuthors } from '../../../common/records/security-change.ts';
import type { SecurityMode } from '../../../common/security/security-settings.ts';
import {
  maxSecurityTextChars,
  parseSecurityTextPath,
  type SecurityTextName,
  type SecurityTopic,
  type SecurityTopicEntry,
  securityTextNames,
  securityTextPath,
  securityTopics,
  teamVariantTopics,
} from '../../../common/security/security-topics.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { agentFolderPath, isAgentFolderName } from '../../storage/agent-folder.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import { freeRejectedPath } from '../../storage/text-files/rejected-file.ts';
import { personName } from '../../visibility/member-names.ts';
import { appendSecurityChanges } from '../changes/security-changes.ts';
import {
  checkPlainText,
  type FileText,
  fillName,
  normalized,
  readSecurityFile,
  usableText,
  writeSecurityFile,
} from './text-files.ts';

const ns = 'security.topics';
const byFileEdit: ChangeAuthor = { kind: 'other', name: unknownAuthors.textFile };

/** What the person and the agents have agreed in words, topic by topic. The agents read it in their prompt. */
export class SecurityTexts {
  readonly #unwatch: (() => void) | undefined;

  constructor(private readonly services: CompanyTextNeeds) {
    this.reconcile();
    this.#unwatch = guarded(services.log, 'security folder not watched', () =>
      services.rootWatcher.register(dataEntries.security, () => this.reconcile()),
    );
  }

  close(): void {
    this.#unwatch?.();
  }

  /** The company's own text, with "{{name}}" still in it. */
  fileText(mode: SecurityMode, topic: SecurityTopic): FileText {
    return this.#company(mode, topic).inForce();
  }

  /** The text that applies: the agent's own copy, else the company's, else the standard. */
  text(mode: SecurityMode, topic: SecurityTopic, agentId?: string): string {
    const company = this.#company(mode, topic);
    const own = agentId === undefined ? null : this.agentText(mode, topic, agentId);
    return firstChars(company.shown(own ?? company.inForce()), maxSecurityTextChars).trimEnd();
  }

  agentFile(topic: SecurityTopic, agentId: string): string | undefined {
    if (!isAgentFolderName(agentId)) return undefined;
    return join(agentFolderPath(this.services.paths.data, agentId), securityTextPath('trust', topic));
  }

  /** An agent can write its own folder in either mode, so its copy counts only in Trust AI mode. */
  agentText(mode: SecurityMode, topic: SecurityTopic, agentId: string): FileText {
    const file = mode === 'trust' && this.#trusts() && this.agentFile(topic, agentId);
    return (file && usableText(readSecurityFile(file))) || null;
  }

  saveAgent(topic: SecurityTopic, agentId: string, text: FileText): SecurityTopicEntry {
    if (!this.#trusts()) {
      const message =
        "In Secure mode every agent reads the company's security texts; an agent's own copy needs Trust AI mode.";
      throw new OstrelError('forbidden', message);
    }
    checkPlainText(topic, text);
    const file = this.agentFile(topic, agentId) ?? throwBadRequest('Invalid agent folder.');
    const wanted = normalized(text);
    const own = wanted && wanted !== this.text('trust', topic) ? wanted : null;
    writeSecurityFile(file, own, this.services.rootWatcher);
    return { topic, text: this.text('trust', topic, agentId), isDefault: own === null };
  }

  list(mode: SecurityMode): SecurityTopicEntry[] {
    return securityTopics.map((topic) => this.#entry(mode, topic));
  }

  /** An author given as a function may still refuse, and its change is saved only together with its log entry. */
  save(
    mode: SecurityMode,
    topic: SecurityTopic,
    text: FileText,
    author: ChangeAuthor | (() => ChangeAuthor),
  ): SecurityTopicEntry {
    checkPlainText(topic, text);
    this.reconcile();
    const company = this.#company(mode, topic);
    const before = company.onDisk();
    const wanted = normalized(text);
    const after = wanted === company.shown(null) || wanted === company.standard() ? null : wanted;
    const change = company.change(typeof author === 'function' ? author() : author, before, after);
    if (after === before) return this.#entry(mode, topic);
    if (typeof author === 'function') writeAudited(this.services, company, change, { before, after });
    else {
      company.write(after);
      company.accept(after);
      this.#log([change]);
    }
    return this.#entry(mode, topic);
  }

  /** For company sync, before it writes or removes a file of the data folder. */
  acceptSynced(path: string, text: FileText): void {
    const company = this.#at(path);
    if (!company) return;
    const [before, after] = [company.accepted(), normalized(text)];
    company.accept(after);
    if (before === undefined || before === after) return;
    this.#log([company.change({ kind: 'other', name: 'A linked PC' }, before, after)]);
  }

  isAccepted(path: string, text: FileText): boolean {
    return this.#at(path)?.accepted() === normalized(text);
  }

  /** Puts outside edits back, except those of the Trust AI texts in Trust AI mode, which it accepts and logs. */
  reconcile(): void {
    const { db, log } = this.services;
    const check = (company: CompanyText) =>
      guarded(log, 'security texts not checked', () => company.reconcile(), { path: company.path }) ?? [];
    db.tx(() => this.#log(securityTextNames.flatMap(({ mode, topic }) => check(this.#company(mode, topic)))));
  }

  #entry(mode: SecurityMode, topic: SecurityTopic): SecurityTopicEntry {
    const company = this.#company(mode, topic);
    const own = company.inForce();
    return { topic, text: company.shown(own), isDefault: own === null };
  }

  #company(mode: SecurityMode, topic: SecurityTopic): CompanyText {
    return new CompanyText(this.services, { mode, topic });
  }

  #at(path: string): CompanyText | undefined {
    const name = parseSecurityTextPath(path);
    return name && new CompanyText(this.services, name);
  }

  #trusts(): boolean {
    return this.services.security.current().mode === 'trust';
  }

  #log(changes: SecurityChange[]): void {
    const { log, kv } = this.services;
    guarded(log, 'security text change not logged', () => appendSecurityChanges(kv, changes));
  }
}

/** The log entry, the accepted text and the file change together or not at all. */
function writeAudited(
  { db, kv, log }: Pick<Services, 'log' | 'db' | 'kv'>,
  company: CompanyText,
  change: SecurityChange,
  { before, after }: { before: FileText; after: FileText },
): void {
  try {
    db.tx(() => {
      appendSecurityChanges(kv, [change]);
      company.accept(after);
      company.write(after);
    });
  } catch (failure) {
    try {
      if (company.onDisk() !== before) company.write(before);
    } catch (error) {
      const fields = { path: company.path, error: errorText(error) };
      log.error('security agreement could not be restored after an audit failure', fields);
    }
    throw failure;
  }
}

type CompanyTextNeeds = Pick<
  Services,
  'clock' | 'log' | 'paths' | 'db' | 'kv' | 'bus' | 'rootWatcher' | 'settings' | 'security' | 'texts'
>;

/** The company's text of one topic in one mode: its file, and the accepted text, which no edit of the file can reach. */
class CompanyText {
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
