import type { ModelServer } from '../../fakes/model-server/model-server.ts';
import type { Reply } from '../../fakes/model-server/steps.ts';

/** Whoever calls this is the model in the middle of a turn: each step gives what the agent reads of it. */
export function stepByStep(model: ModelServer) {
  let decide: (reply: Reply) => void = () => {};
  let read: (result: string) => void = () => {};
  const started = new Promise<string>((resolve) => (read = resolve));
  model.respond = ({ results }) => {
    read(results.map(({ text }) => text).join('\n'));
    return new Promise((resolve) => (decide = resolve));
  };
  return {
    /** The agent's turn has begun. */
    started,
    use: (tool: string, args: object) =>
      new Promise<string>((resolve) => {
        read = resolve;
        decide({ tool: 'tools.call', args: { name: tool, args } });
      }),
    end: () => decide('Done. <idle/>'),
  };
}
