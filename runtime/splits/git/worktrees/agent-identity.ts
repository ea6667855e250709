import type { Services } from '../../../services.ts';
import type { GitIdentity } from '../runner/git-setting.ts';

/** A name that never resolves, so that no mail to an agent reaches a stranger. */
const mailDomain = 'agents.tamsel.invalid';

/** Who an agent's commits are by. */
export function agentIdentity({ agents }: Services, agentId: string): GitIdentity {
  const name = (agents.get(agentId)?.name ?? agentId).replace(/[<>\r\n]/g, '').trim() || 'Agent';
  const mailbox = agentId.replace(/[^A-Za-z0-9._-]/g, '') || 'agent';
  return { name: `${name} (Tamsel)`, email: `${mailbox}@${mailDomain}` };
}
