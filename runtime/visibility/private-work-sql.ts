// SQL conditions. `runtime/tasks/work/is-private-work.ts` says the same of one task at hand.
import { securityOrigin } from '../../common/records/is-request.ts';

export const privateSpaces = "SELECT id FROM spaces WHERE kind = 'private'";

export const sharedSpaces = "SELECT id FROM spaces WHERE kind <> 'private'";

export const privateAgents = `SELECT id FROM agents WHERE space_id IN (${privateSpaces})`;

/** Over `tasks t`: "Only me" work or work of a private space, with the to-dos of such a quest, and security requests. */
export const isPrivateTask = `(t.private OR t.source = '${securityOrigin.source}' OR t.space_id IN (${privateSpaces})
  OR t.assignee_id IN (${privateAgents})
  OR EXISTS (SELECT 1 FROM tasks quest WHERE quest.id = t.parent_id
    AND (quest.private OR quest.space_id IN (${privateSpaces}) OR quest.assignee_id IN (${privateAgents})))) IS TRUE`;
