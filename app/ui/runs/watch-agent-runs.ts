import { rpc } from '../foundation/link/rpc.ts';

/** Lets the page hear `run.upserted` and `run.item` of this agent, until the function it gives is called. */
export function watchAgentRuns(agentId: string): () => void {
  const topics = [`runs:${agentId}`];
  rpc.subscribe(topics);
  return () => rpc.unsubscribe(topics);
}
