import { useEffect } from 'preact/hooks';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { together } from '../../controls/listen.ts';
import { rpc } from '../../foundation/link/rpc.ts';

/** A read of an agent's folder, made again when a file in it changes and when the link returns. */
export function useAgentRead<Data>(agentId: string, read: () => Promise<Data>) {
  const load = useLoad(read, [agentId]);
  useEffect(
    () =>
      together(
        rpc.on('agentCore.changed', (changed) => changed.agentId === agentId && load.reload()),
        rpc.on('skills.changed', load.reload),
        rpc.onOpen(load.reload),
      ),
    [agentId],
  );
  return load;
}

export function useAgentPrompt(agentId: string) {
  return useAgentRead(agentId, () => rpc.call('agents.prompt', { agentId }));
}
