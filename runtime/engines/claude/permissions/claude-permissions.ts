import { attempt } from '../../../../common/attempt.ts';
import { asObject, asText, type JsonObject } from '../../../../common/json.ts';
import { readHead } from '../../../../machine/files/read-window.ts';
import { sniffBytes, sniffMime } from '../../../../machine/files/sniff-mime.ts';
import type { FileScope } from '../../../security/gate/file-scope.ts';
import { gateStep } from '../../../security/gate/gate-step.ts';
import type { SecurityGate } from '../../../security/security-gate.ts';
import { stepFingerprint } from '../../../security/step-fingerprint.ts';
import { mcpServerName, mcpToolPrefix } from '../command-line.ts';
import { claudeStepFacts, type WorkPlace } from './step-facts.ts';

/** A stored file is named by its content. */
const storedFile = /[\\/]blobs[\\/]\w\w[\\/]\w\w[\\/][\da-f]{64}$/;

export const rawFileText =
  'Nothing was read: this file has no ending, so Read would show its raw bytes. files.read reads it.';

export interface ClaudeSecurity {
  gate: SecurityGate;
  /** Why a command must not run in any mode. */
  commandRefusal(command: string, cwd: string): string | undefined;
}

type PermissionAnswer = { behavior: 'allow'; updatedInput: JsonObject } | { behavior: 'deny'; message: string };

export interface ClaudePermissions {
  args: string[];
  settings: string;
  answer(request: JsonObject, signal: AbortSignal): Promise<PermissionAnswer>;
}

const closed: Pick<FileScope, 'read' | 'web'> = { read: 'chosen', web: 'ask' };

/** Holds Claude Code's own tools to the agent's security, in either mode: its permission checks are never bypassed. */
export function claudePermissions(
  security: ClaudeSecurity,
  { agentId, runId, ...place }: WorkPlace & { agentId: string; runId: string },
): ClaudePermissions {
  async function refusal(tool: string, input: JsonObject, blockedPath: string, signal: AbortSignal) {
    const step = claudeStepFacts(tool, input, blockedPath, place);
    const refused = step.capability === 'commands' && security.commandRefusal(asText(input.command), place.cwd);
    if (refused) return refused;
    // First, so that the person is not asked for what shows nothing.
    if (tool === 'Read' && (await isRawToRead(step.paths[0]))) return rawFileText;
    // A model that repeats a step which the person has allowed words these anew.
    const { description: _, timeout: __, ...essence } = input;
    const fingerprint = stepFingerprint(`claude:${tool}`, essence);
    const series = step.capability !== 'commands';
    const verdict = await gateStep(security.gate, {
      ...step,
      cwd: place.cwd,
      series,
      fingerprint,
      agentId,
      runId,
      signal,
    });
    return verdict.ok ? undefined : verdict.text;
  }

  return {
    args: ['--permission-mode', 'default', '--permission-prompt-tool', 'stdio'],
    settings: claudePermissionSettings(attempt(() => security.gate.fileScope({ agentId, runId })) ?? closed),
    async answer(request, signal) {
      const [tool, input] = [asText(request.tool_name), asObject(request.input)];
      // The runtime's own tools meet the gate in their pipeline.
      const isOurs = tool.startsWith(mcpToolPrefix);
      const message = isOurs ? undefined : await refusal(tool, input, asText(request.blocked_path), signal);
      return message === undefined ? { behavior: 'allow', updatedInput: input } : { behavior: 'deny', message };
    },
  };
}

const readTools = ['Read', 'Glob', 'Grep'];
/** Asked for even where all may be read: see `isRawToRead`. */
const storedFiles = 'Read(//**/blobs/**)';
/**
 * They go to the gate in either mode: it alone knows whose words a file holds and which links came by mail, what is refused to
 * everybody, and where a text holds masks in the place of values.
 */
const actingTools = ['Bash', 'PowerShell', 'Edit', 'Write', 'NotebookEdit', 'WebFetch'];

/** What Claude Code may do without asking the gate. Of its lists, `ask` goes before `allow`. */
function claudePermissionSettings({ read, web }: Pick<FileScope, 'read' | 'web'>): string {
  const allow = [`mcp__${mcpServerName}`, ...(read === 'all' ? ['Read'] : []), ...(web === 'ask' ? [] : ['WebSearch'])];
  // In its working folder it reads unasked.
  const ask = [...actingTools, ...(read === 'all' ? [storedFiles] : readTools)];
  return JSON.stringify({ disableAllHooks: true, permissions: { allow, ask } });
}

/** Read goes by a file's ending, and would hand over a stored PDF or picture as pages of broken text. */
async function isRawToRead(path: string | undefined): Promise<boolean> {
  if (!path || !storedFile.test(path)) return false;
  const head = await readHead(path, sniffBytes).catch(() => undefined);
  return head !== undefined && sniffMime(head) !== undefined;
}
