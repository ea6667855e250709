// What the person does with a running call. A failure is told, and leaves the call as it was.
import type { CallInvited } from '../../../../common/methods/calls.ts';
import type { RingAlert } from '../../../../common/records/call.ts';
import { runOrNotify, showToast } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { applyCallState } from './call-store.ts';

/** It silences the voice too. */
export async function stopCallWork(callId: string): Promise<void> {
  await runOrNotify(() => rpc.call('calls.stop', { callId }), 'Not stopped');
}

export async function resumeCall(callId: string): Promise<void> {
  await runOrNotify(() => rpc.call('calls.resume', { callId }), 'Not continued');
}

export async function setAgentRole(callId: string, agentId: string, role: 'in' | 'listening' | 'out'): Promise<void> {
  const change = async () => applyCallState(await rpc.call('calls.role', { callId, agentId, role }));
  await runOrNotify(change, 'Not changed');
}

/** "grant" lets the agent speak, "dismiss" does not. */
export async function tapFloor(callId: string, op: 'grant' | 'dismiss', agentId: string): Promise<void> {
  const change = async () => applyCallState(await rpc.call('calls.floorTap', { callId, op, agentId }));
  await runOrNotify(change, 'Not changed');
}

interface Invited {
  agents?: string[];
  people?: string[];
  devices?: unknown;
  alert?: RingAlert;
}

export async function inviteToCall(callId: string, invited: Invited): Promise<void> {
  const title = 'Not added';
  const answer = await runOrNotify(() => rpc.call('calls.invite', { callId, ...invited }), title);
  tellRefused(title, answer?.refused);
}

export function tellRefused(title: string, refused: CallInvited['refused'] = []): void {
  if (refused.length === 0) return;
  const body = refused.map(({ name, why }) => `${name}: ${why}`).join('\n');
  showToast({ title, body, tone: 'error' });
}
