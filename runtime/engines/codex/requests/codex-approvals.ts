import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asObjects, asText, isPlainObject } from '../../../../common/json.ts';
import type { FileScope } from '../../../security/gate/file-scope.ts';
import type { GateRequest, GateResult } from '../../../security/gate/gate-request.ts';
import { gateStep } from '../../../security/gate/gate-step.ts';
import { blockedLead } from '../../../security/gate/gate-texts.ts';
import type { SecurityGate } from '../../../security/security-gate.ts';
import { stepFingerprint } from '../../../security/step-fingerprint.ts';
import { givenText } from '../../../tools/given-text.ts';
import { changedPaths } from '../turn/own-tools.ts';
import { approvalMethods } from './approval-answer.ts';

type Step = Pick<
  GateRequest,
  'capability' | 'summary' | 'given' | 'command' | 'series' | 'fingerprint' | 'site' | 'address'
> & {
  paths?: string[];
  cwd?: string;
};
type Asker = Pick<GateRequest, 'agentId' | 'runId' | 'signal'>;

const unknownStepText = `${blockedLead} The app does not know this kind of step, so it did not run.`;

/** Puts the steps that Codex asks about before the gate. */
export class CodexApprovals {
  /** A request for a file change names only its item. */
  readonly #files = new Map<string, unknown>();

  constructor(
    private readonly gate: SecurityGate,
    private readonly asker: Asker,
    /** "yes" where they are fenced in, and only what leads out of the sandbox is a question. */
    private readonly commands: FileScope['commands'],
  ) {}

  seen({ type, id, changes }: JsonObject): void {
    if (type === 'fileChange') this.#files.set(asText(id), changes);
  }

  async decide(method: string, params: JsonObject): Promise<GateResult> {
    const step = this.step(method, params);
    if (!step) return { ok: false, text: unknownStepText };
    const verdict = await this.#ask(step);
    // A move also needs the right to read: it could carry a file to where the agent may read it.
    const moved = asObjects(this.#changes(params)).filter(({ kind }) => asObject(kind).move_path);
    if (!verdict.ok || moved.length === 0) return verdict;
    const paths = moved.map(({ path }) => asText(path));
    const fingerprint = stepFingerprint('codex:move', paths);
    return this.#ask({ capability: 'read', paths, fingerprint, summary: `Move ${paths.join(', ')}` });
  }

  step(method: string, params: JsonObject): Step | undefined {
    const kind = approvalMethods.get(method)?.kind;
    if (kind === 'command') return this.#commandStep(params);
    if (kind === 'fileChange') return this.#fileStep(params);
    return kind && permissionsStep(params.permissions);
  }

  #ask(step: Step): Promise<GateResult> {
    return gateStep(this.gate, { ...this.asker, ...step });
  }

  #changes({ itemId, fileChanges }: JsonObject): unknown {
    const older = Object.entries(asObject(fileChanges)).map(([path, kind]) => ({ path, kind }));
    return older.length > 0 ? older : this.#files.get(asText(itemId));
  }

  #commandStep({ command: given, cwd, kind, additionalPermissions: more, networkApprovalContext }: JsonObject): Step {
    const command = Array.isArray(given) ? given.map(asText).join(' ') : asText(given);
    const site = asText(asObject(networkApprovalContext).host);
    const fingerprint = stepFingerprint('codex:command', {
      command,
      cwd,
      kind,
      more: more ?? null,
      network: site || null,
    });
    const asked = { fingerprint, given: command || undefined, command, cwd: asText(cwd) || undefined };
    const reach = `Reach ${site}${command && ` for: ${command}`}`;
    // Nobody sees what goes out there.
    if (site) return { ...asked, capability: 'web', site, address: reach, summary: reach };
    const named = command || 'a command';
    if (this.commands === 'ask' || kind === 'humanCommand' || kind === 'writeStdin') {
      return { ...asked, capability: 'commands', summary: `Run: ${named}` };
    }
    return { ...asked, capability: 'write', paths: foldersIn(more), summary: `Run outside the sandbox: ${named}` };
  }

  #fileStep(params: JsonObject): Step {
    const { grantRoot = null } = params;
    const changes = this.#changes(params);
    const changed = changedPaths(changes);
    const paths = changed.length > 0 ? changed : [asText(grantRoot)].filter(Boolean);
    const fingerprint = stepFingerprint('codex:fileChange', { paths, grantRoot, changes: changes ?? null });
    const given = givenText(
      Object.fromEntries(asObjects(changes).map(({ path, diff }) => [asText(path), asText(diff)])),
    );
    const kinds = asObjects(changes).map(({ kind }) => asText(asObject(kind).type) || asText(kind));
    const series = kinds.length > 0 && kinds.every((kind) => kind === 'add' || kind === 'update');
    return { capability: 'write', paths, fingerprint, given, series, summary: `Edit ${paths.join(', ') || 'files'}` };
  }
}

function permissionsStep(permissions: unknown): Step {
  const paths = foldersIn(permissions);
  const fingerprint = stepFingerprint('codex:permissions', permissions ?? null);
  if (paths.length === 0 && isPlainObject(asObject(permissions).network)) {
    const summary = 'Reach the network';
    return { capability: 'web', address: summary, fingerprint, summary };
  }
  return { capability: 'write', paths, fingerprint, summary: `Write in ${paths.join(', ') || 'more folders'}` };
}

function foldersIn(permissions: unknown): string[] {
  const { read, write, entries } = asObject(asObject(permissions).fileSystem);
  const listed = asObjects(entries).map(({ path }) => asObject(path).path);
  return [...new Set([read, write, listed].flat().map(asText))].filter(Boolean);
}
