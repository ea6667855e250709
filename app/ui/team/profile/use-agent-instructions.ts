import { useEffect } from 'preact/hooks';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { together } from '../../controls/listen.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';

/** The text of the agent's SYSTEM.md, kept current; empty for somebody who may not read it. */
export function useAgentInstructions(id: string) {
  const readable = canCall('agents.instructions');
  const text = useLoad(
    async () => (readable ? (await rpc.call('agents.instructions', { id })).text : ''),
    [id, readable],
  );
  useEffect(
    () =>
      together(
        rpc.on('agentCore.changed', ({ agentId }) => agentId === id && text.reload()),
        rpc.onOpen(text.reload),
      ),
    [id],
  );
  return text;
}
