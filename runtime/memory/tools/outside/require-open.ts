import { OstrelError } from '../../../../common/errors.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { readsUnasked } from '../../finder/note-reader.ts';

/** These tools ask nobody, so they read only what is open to the agent. */
export function requireOpen({ services, agent, runId }: ToolContext, path: string): void {
  if (readsUnasked(services, { agentId: agent.id, runId }, path)) return;
  throw new OstrelError(
    'forbidden',
    `The security settings do not open ${path} to me, so nothing was read. files.list and files.read ask the person for it.`,
  );
}
