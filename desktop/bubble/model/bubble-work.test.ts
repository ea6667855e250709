import { expect, test, vi } from 'vitest';
import { BubbleWork } from './bubble-work.ts';

const [withTeam, withAgent, withPerson] = [
  { assigneeKind: 'team' },
  { assigneeKind: 'agent', assigneeId: '1.1.2' },
  { assigneeKind: 'human', assigneeId: 'human' },
];
const [person, agent] = [{ kind: 'human' }, { kind: 'agent' }];

test.each([
  ['the agent who gets it a moment later, where it stands', [withTeam, withAgent], [person, agent], 'room 1.1.7'],
  ['an agent that has not come there', [withAgent], [person], 'direct 1.1.2'],
  ['the assistant, about a to-do of the person', [withPerson], [person, agent], 'room 1.1.7'],
  ['nobody where there is no agent', [withPerson], [person], undefined],
])('a call about a new task reaches %s', async (_, states, members, chat) => {
  const answers = {
    'tasks.get': () => (states.length > 1 ? states.shift() : states[0]),
    'chats.direct': ({ memberId }: { memberId: string }) => ({ id: `direct ${memberId}` }),
    'chats.thread': ({ taskId }: { taskId: string }) => ({ id: `room ${taskId}`, members }),
  };
  const call = vi.fn(async (method: keyof typeof answers, params: never) => answers[method](params));
  expect(await new BubbleWork({ call } as never).chatAbout('1.1.7')).toBe(chat);
});

test('why a new task waits is known from the work that is held', async () => {
  let hear: (data: unknown) => void = () => {};
  const letGo = vi.fn();
  const on = (_: string, listener: typeof hear) => {
    hear = listener;
    return letGo;
  };
  const why = new BubbleWork({ on, subscribe: async () => letGo } as never).whyHeld('1.1.7');
  const held = (cause: string, taskIds: string[]) => hear({ open: [{ held: { cause, taskIds, name: 'Key' } }] });
  held('noCredit', ['1.1.6']);
  held('crowded', ['1.1.7']);
  held('resting', ['1.1.7']);
  held('keyRefused', ['1.1.7']);
  expect(await why).toBe('Key has no working API key');
  expect(letGo).toHaveBeenCalledTimes(2);
});
