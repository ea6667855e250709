import { humanId } from '../common/ids.ts';
import type { Agent } from '../common/records/agent.ts';
import type { Services } from '../runtime/services.ts';
import { TurnReader } from '../runtime/turns/reader/turn-reader.ts';
import { medianTime, report } from './measure.ts';
import { fillWithWork } from './much-work.ts';
import { withFolder } from './with-runtime.ts';
import { withServices } from './with-services.ts';

export async function run(): Promise<void> {
  await withFolder((data) => withServices(data, measure));
}

async function measure(services: Services): Promise<void> {
  const manager = services.agents.create({ name: 'Mara', template: 'manager', createdBy: humanId });
  const promptTime = (agent: Agent, body: string) => {
    const conversationId = services.chats.create({ agentIds: [agent.id], createdBy: humanId }).id;
    services.chats.send({ conversationId, authorId: humanId, body });
    const route = { engine: 'compatible', modelId: '', effort: 'medium' } as const;
    const request = {
      agent,
      mode: services.modes.get(agent.mode),
      route,
      conversationId,
      thread: 'main',
      reader: new TurnReader(services, agent.id, undefined),
    };
    return medianTime(41, async () => services.prompts.prompt(request));
  };
  const empty = { label: 'an empty company', value: await promptTime(manager, 'How is shop12 doing?') };
  fillWithWork(services);
  const busy = services.agents.list().find(({ name }) => name === 'Agent 1')!;
  const cases = [
    ['a prompt amid 10,000 open tasks', manager, 'How is shop12 doing?'],
    ['… of an agent that has 500 of them', busy, 'How is shop12 doing?'],
    ['… after a line with a word that all 10,000 hold', manager, 'Where is the invoice?'],
  ] as const;
  for (const [label, agent, body] of cases) report('ms', { label, value: await promptTime(agent, body) }, empty);
}
