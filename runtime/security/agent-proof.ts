import { createHmac, randomBytes } from 'node:crypto';
import { tokensEqual } from '../net/incoming/bearer-token.ts';

// Every agent holds the launch token, so a proof made from that could be forged. This key never leaves the process.
const key = randomBytes(32);

/** Handed to an agent's own processes, which show it to act under the agent's name. */
export function agentProof(agentId: string): string {
  return createHmac('sha256', key).update(agentId).digest('base64url');
}

export function agentProofValid(agentId: string, proof: unknown): boolean {
  return tokensEqual(proof, agentProof(agentId));
}
