import { expect, test } from 'vitest';
import type { JsonObject } from '../../../../common/json.ts';
import { textResult } from '../../../tools/tool-result.ts';
import { WireToolNames } from '../../shared/tool-calls.ts';
import { TranscriptReader } from '../turn/transcript-reader.ts';
import type { AskedTurn } from './answer-server-request.ts';
import { answerServerRequest } from './answer-server-request.ts';
import { CodexApprovals } from './codex-approvals.ts';

const command = 'item/commandExecution/requestApproval';
const permissions = 'item/permissions/requestApproval';
const folder = { fileSystem: { write: ['/a'], entries: [{ path: { type: 'path', path: '/b' } }] } };

function ask(method: string, params: JsonObject, more: Partial<AskedTurn> = {}) {
  const shown: unknown[] = [];
  const turn: AskedTurn = {
    tools: new WireToolNames([{ name: 'files.read' }]),
    reader: new TranscriptReader(
      () => {},
      () => false,
      false,
    ),
    callTool: async (name) => textResult(name),
    commandRefusal: (words) => (words.includes('mkfs') ? 'No disks.' : undefined),
    emit() {},
    show: async (content) => shown.push(content[0]?.text),
    ...more,
  };
  return answerServerRequest(turn, method, params).then((answer) => ({ ...answer, shown }));
}

test.each([
  [command, { command: 'ls' }, { decision: 'decline', shown: [] }],
  ['execCommandApproval', { command: ['ls'] }, { decision: 'denied', shown: [] }],
  [command, { command: ['mkfs', 'x'] }, { decision: 'decline', shown: ['No disks.'] }],
  [permissions, { permissions: folder }, { permissions: {} }],
  ['item/tool/call', { namespace: 'files', tool: 'read' }, { contentItems: [{ text: 'files.read' }] }],
  ['item/tool/call', { tool: 'read' }, { success: false, contentItems: [{ text: 'Unknown tool: read' }] }],
] as const)('in a turn that only reads, %s %j is answered', async (method, params, answer) => {
  expect(await ask(method, params)).toMatchObject(answer);
});

test.each([
  [command, { command: 'curl', networkApprovalContext: { host: 'a.org' } }, 'web', 'Reach a.org for: curl'],
  [command, { command: ['a', 'b'], kind: 'writeStdin' }, 'commands', 'Run: a b'],
  [command, { additionalPermissions: folder }, 'write', 'Run outside the sandbox: a command'],
  ['applyPatchApproval', { fileChanges: { '/a': { move_path: '/b' } } }, 'write', 'Edit /a, /b'],
  [permissions, { permissions: { network: {} } }, 'web', 'Reach the network'],
  [permissions, { permissions: folder }, 'write', 'Write in /a, /b'],
])('%s %j goes to the gate and is allowed once', async (method, params, capability, summary) => {
  const asked: unknown[] = [];
  const gateAll = async (requests: unknown[]) => ({ ok: asked.push(...requests) > 0 });
  const approvals = new CodexApprovals(
    {
      gateAll,
      commandFacts: () => ({}),
      needsOf: (step: object) => [step],
      filesLost: async () => undefined,
      mayStep: async () => true,
      newsBefore: () => '',
      maskedStepRefusal() {},
    } as never,
    { agentId: 'ada', runId: 'run' },
    'yes',
  );
  const answer = await ask(method, params, { approvals });
  expect(asked[0]).toMatchObject({ agentId: 'ada', capability, summary });
  expect(JSON.stringify(answer)).toMatch(/"(accept|approved|turn)"/);
});
