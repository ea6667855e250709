import { setTimeout as delay } from 'node:timers/promises';
import type { HostAdapter } from '../../../common/desktop/host-adapter.ts';
import { fsErrorData } from '../../../common/error-data.ts';
import { OstrelError } from '../../../common/errors.ts';
import { systemId } from '../../../common/ids.ts';
import type { InputLog, SecretGroupInfo, SecretInfo, SecretKind } from '../../../common/records/secret.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { guarded, type Log } from '../../../machine/log/log.ts';
import type { Database } from '../../storage/database.ts';
import { isIssuedToken } from '../../storage/devices/token-rows.ts';
import type { Yes } from '../gate/yes.ts';
import { CaptureQueue } from './capture/capture-queue.ts';
import { entryName } from './entry-names.ts';
import { maskAppTokens, withoutUnfinishedToken } from './masking/app-tokens.ts';
import { Redactor } from './masking/redactor.ts';
import { type RuntimeValueSources, RuntimeValues } from './masking/runtime-values.ts';
import type { SecretRef } from './secret-refusal.ts';
import { holding, type LoginPrints, loginPrints } from './vault/compare-values.ts';
import { type GenerateRequest, generateSecret } from './vault/generate-secret.ts';
import type { LooserSecret } from './vault/guard-change.ts';
import { inputLog } from './vault/input-log.ts';
import { loadSecrets } from './vault/load-secrets.ts';
import type { SaveGroupRequest } from './vault/plan-group.ts';
import { type SavedGroup, saveGroup } from './vault/save-group.ts';
import { type SaveSecretRequest, saveSecret } from './vault/save-secret.ts';
import { groupInfo, secretInfo } from './vault/secret-info.ts';
import { type GroupRow, type ListedSecret, type SecretRow, SecretStore } from './vault/secret-store.ts';
import { registerValue } from './vault/secret-values.ts';
import { alikeAt, type NewValue, storedAs } from './vault/stored-as.ts';
import { type SecretUser, useSecret } from './vault/use-secret.ts';

interface VaultOptions {
  db: Database;
  host: Pick<HostAdapter, 'encrypt' | 'decrypt'>;
  clock: Clock;
  log?: Log;
  /** Why an agent may not use a secret; nothing when it may. */
  refuse?: (ref: SecretRef, yes: Yes, place?: string) => string | undefined;
  /** Fails when whoever calls may not take protection off a stored value. */
  guardLoosening?: (change: LooserSecret) => void;
  /** Whether a cipher should be made again at start. */
  staleCipher?: (cipher: Uint8Array) => boolean;
  sleep?: (ms: number) => Promise<void>;
}

/** The company's secrets. Values are stored encrypted, leave only through `use`, and are masked by `redact`. */
export class SecretVault {
  readonly options: VaultOptions & Required<Pick<VaultOptions, 'sleep'>>;
  readonly store: SecretStore;
  readonly captures = new CaptureQueue();
  readonly #redactor = new Redactor();
  readonly #unreadable = new Set<string>();
  readonly #observers = new Set<(id: string) => void>();
  readonly #printKey = crypto.getRandomValues(new Uint8Array(32));
  #runtimeValues?: RuntimeValues;

  constructor(options: VaultOptions) {
    this.options = { sleep: (ms) => delay(ms, undefined, { ref: false }), ...options };
    this.store = new SecretStore(options.db);
  }

  /** Learns every stored value. Once, before anything else. */
  init(): Promise<void> {
    return loadSecrets(this);
  }

  /** The tokens and keys of all companies on this PC are masked from now on. */
  async maskRuntimeValues({ ownTokens, ...sources }: RuntimeValueSources & { ownTokens: string[] }): Promise<void> {
    this.#runtimeValues = new RuntimeValues(this.#redactor, { ...sources, now: () => this.options.clock.now() });
    this.#runtimeValues.learnOwn(ownTokens);
    this.#runtimeValues.refresh(true);
    await this.#runtimeValues.linkedRead();
  }

  /** Masks a token that somebody holds without storing it, in place of their earlier one. */
  maskHeldToken(holder: string, token: string): void {
    this.#redactor.setMarked(`held: ${holder}`, token, '‹secret:access-token›');
  }

  /** The text with each known value replaced by its handle. */
  redact(text: string): string {
    this.#runtimeValues?.refresh();
    return this.#redactor.redact(maskAppTokens(text, (token) => isIssuedToken(this.options.db, token)));
  }

  /** The same for a text that is still being written: what may become a value is left out until it is known. */
  redactUnfinished(text: string): string {
    return withoutUnfinishedToken(this.#redactor.withoutUnfinished(this.redact(text)));
  }

  /** Secrets that stand alone and the fields of groups, by label. */
  list(): SecretInfo[] {
    const groups = new Map(this.store.groups().map((group) => [group.id, group]));
    return this.store.byLabel().map((row) => this.info(row, groups.get(row.groupId ?? '')));
  }

  groups(): SecretGroupInfo[] {
    return this.store.groups().map(groupInfo);
  }

  find(id: string): { row: SecretRow; group?: GroupRow } | undefined {
    const row = this.store.secret(id);
    return row && { row, group: this.store.group(row.groupId) };
  }

  info(row: ListedSecret, group?: GroupRow): SecretInfo {
    return secretInfo(row, group, this.#unreadable.has(row.id));
  }

  /** What the person calls a secret, a group or one field of it. */
  nameOf(id: string): string | undefined {
    return entryName(this, id);
  }

  save(request: SaveSecretRequest): Promise<SecretInfo> {
    return saveSecret(this, request);
  }

  saveGroup(request: SaveGroupRequest, { createdBy }: { createdBy?: string } = {}): Promise<SavedGroup> {
    return saveGroup(this, request, createdBy);
  }

  /** Stores a new random password, alone or in a login. */
  generate(request: GenerateRequest): Promise<SecretInfo> {
    return generateSecret(this, request);
  }

  remove(id: string): void {
    this.store.deleteSecret(id);
    this.forget(id);
    this.changed(id);
  }

  removeGroup(id: string): void {
    const fieldIds = this.store.deleteGroup(id);
    for (const fieldId of fieldIds) this.forget(fieldId);
    // Whoever works with one of its values knows that by its own id.
    this.changed(id, ...fieldIds);
  }

  /**
   * The plain value, or the current code of a two-factor key. An agent gets one by the yes to its step alone, and none for
   * a site that it may not give it to: `place` is where the value goes. `asInput` is for the replay of an input recording.
   */
  use(id: string, by: SecretUser, place?: string, asInput = false): Promise<string> {
    return useSecret(this, { id, by, place, asInput });
  }

  /** The same for the app's own work: nothing when the secret is gone or cannot be read on this PC. Any other failure stays one. */
  async useIfThere(id: string, place?: string): Promise<string | undefined> {
    try {
      return await this.use(id, systemId, place);
    } catch (error) {
      if (error instanceof OstrelError) return undefined;
      const trouble = fsErrorData(error);
      throw trouble ? new OstrelError(trouble.code, trouble.message, { cause: error }) : error;
    }
  }

  inputLog(id: string, approve = false): Promise<InputLog> {
    return inputLog(this, id, approve);
  }

  /** The ids of the secrets with exactly this value. It decrypts all of them. */
  holding(value: string): Promise<string[]> {
    return holding(this, value);
  }

  /** The stored secrets that are the same thing as this one, and not only of equal value. */
  storedAs(wanted: NewValue): Promise<SecretRow[]> {
    return storedAs(this, wanted);
  }

  /** The secrets of a host that have the value of this one, by whose handle an agent may know them. */
  alikeAt(id: string, host: string): Promise<SecretRow[]> {
    return alikeAt(this, id, host);
  }

  loginPrints(): Promise<LoginPrints> {
    return loginPrints(this, this.#printKey);
  }

  /** Tells of each secret or group that changed, so that whatever works on with a value ends when it is deleted. */
  observe(observer: (id: string) => void): () => void {
    this.#observers.add(observer);
    return () => void this.#observers.delete(observer);
  }

  changed(...ids: string[]): void {
    for (const observer of [...this.#observers]) {
      for (const id of ids) guarded(this.options.log, 'secret observer failed', () => observer(id), { id });
    }
  }

  /** Without a stored text, only the id becomes known, so that its handle is never masked itself. */
  teach(id: string, kind: SecretKind, stored?: string): void {
    this.#unreadable.delete(id);
    registerValue(this.#redactor, id, kind, stored);
  }

  forget(id: string): void {
    this.#unreadable.delete(id);
    this.#redactor.remove(id);
  }

  markUnreadable(id: string): void {
    if (!this.#unreadable.has(id)) this.options.log?.warn('secret unreadable on this PC', { id });
    this.#unreadable.add(id);
  }
}
