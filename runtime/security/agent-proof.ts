import { createHmac, randomBytes } from 'node:crypto';
import { tokensEqual } from '../net/incoming/bearer-token.ts';

// Every agent holds the launch token, so a proof made from that could be forged. This key never leaves the process.
const key = randomBytes(32);

/** Handed to the processes of an agent's turn, which show it to act under the agent's name and with the turn's rights. */
export function agentProof(agentId: string, runId: string): string {
  return `${runId}.${createHmac('sha256', key).update(`${agentId}\n${runId}`).digest('base64url')}`;
}

/** The turn that the proof was made for; nothing when it is not this agent's. */
export function runOfProof(agentId: string, proof: unknown): string | undefined {
  const runId = typeof proof === 'string' ? proof.slice(0, proof.lastIndexOf('.')) : '';
  return runId && tokensEqual(proof, agentProof(agentId, runId)) ? runId : undefined;
}
